/** Does work on which nobody may depend: a failure is logged under the operation's name and answered with `fallback`. */
export function attempt<Result>(operation: string, fallback: Result, work: () => Result): Result {
  try {
    return work();
  } catch (error) {
    console.warn(`${operation} failed:`, error);
    return fallback;
  }
}
