/** Makes an operation whose runs never overlap: of several saves, the last state is the one that stays. */
export function inTurn<Result>(operation: () => Promise<Result>): () => Promise<Result> {
  let last: Promise<unknown> = Promise.resolve()
  return () => {
    const run = last.then(operation, operation)
    last = run
    return run
  }
}
