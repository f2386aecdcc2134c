/** Runs `load` when it is first asked; all who ask share its answer. A failure, or no answer, is asked for again. */
export function once<Value>(load: () => Promise<Value | undefined>) {
  let loading: Promise<Value | undefined> | undefined
  const forget = () => (loading = undefined)
  return () => {
    if (!loading) {
      loading = load()
      loading.then((value) => value ?? forget(), forget)
    }
    return loading
  }
}
