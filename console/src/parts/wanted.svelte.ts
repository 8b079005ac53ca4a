// What somebody has just chosen shows at once. The answer to the last choice tells how it stands.
export class Wanted<Value> {
  value = $state.raw<Value | null>(null);
  private turns = 0;

  async set(value: Value, change: (value: Value) => unknown): Promise<void> {
    const turn = ++this.turns;
    this.value = value;
    await change(value);
    if (turn === this.turns) this.value = null;
  }
}
