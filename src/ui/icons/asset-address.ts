/** Where a packaged picture lies, such as "images/back" or "icons/pdf". */
export function assetAddress(name: string) {
  return `${import.meta.env.BASE_URL}assets/${name}.svg`
}
