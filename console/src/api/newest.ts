/** Keeps an answer that was long on its way from replacing a newer one. */
export class Newest {
  private asked = 0;
  private answered = 0;

  /** Call it with each question, and what it returns with the answer: false when that came too late. */
  ask(): () => boolean {
    const turn = ++this.asked;
    return () => {
      if (turn < this.answered) return false;
      this.answered = turn;
      return true;
    };
  }
}
