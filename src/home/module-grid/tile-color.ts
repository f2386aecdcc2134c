const colors = [5, 4, 6, 2, 7, 1]

/** Tiles take turns with the colours of the palette. */
export const tileColor = (index: number) => `var(--series-${colors[index % colors.length]})`
