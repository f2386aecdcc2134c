/** The palette's colours in an order in which neighbours can be told apart by all. */
export const SERIES: readonly number[] = [5, 2, 4, 7, 1, 6, 3]
const TILES = [5, 4, 6, 2, 7, 1]

export const seriesColor = (index: number, series = SERIES) =>
  `var(--series-${series[index % series.length]})`

/** Tiles take turns with the colours. */
export const tileColor = (index: number) => seriesColor(index, TILES)
