/** Fills %s and %d with the values in their order, %2$s with the second one; %% is a percent sign. */
export function formatText(pattern: string, ...values: unknown[]): string {
  let next = 0
  return pattern.replace(/%(?:(\d+)\$)?([sd%])/g, (_, position: string | undefined, kind) => {
    if (kind === '%') return '%'
    return String(values[position ? Number(position) - 1 : next++] ?? '')
  })
}
