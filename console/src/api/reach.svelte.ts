// Whether the server answered when it was asked last.
let isLost = $state(false);
let isLocked = $state(false);

export const reach = {
  get isLost(): boolean {
    return isLost;
  },
  set isLost(value: boolean) {
    isLost = value;
  },
  /** It wants the password again, and answers nothing else until then. */
  get isLocked(): boolean {
    return isLocked;
  },
  set isLocked(value: boolean) {
    isLocked = value;
  },
};
