// Whether the server answered when it was asked last.
let isLost = $state(false);

export const reach = {
  get isLost(): boolean {
    return isLost;
  },
  set isLost(value: boolean) {
    isLost = value;
  },
};
