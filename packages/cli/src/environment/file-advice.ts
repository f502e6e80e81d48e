/** What is wrong with a file that a session reads when it starts, and what the user can do about it. */
export function withFileAdvice(problem: string): string {
  return `${problem}\nCorrect or delete that file, then send “/reload”.`;
}
