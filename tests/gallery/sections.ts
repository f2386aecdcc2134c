import type { Component } from 'vue'

const files = import.meta.glob<Component>('./sections/*.vue', { import: 'default' })

/** What each room shows of its components, by the name of its file. */
export const sections = Object.fromEntries(
  Object.entries(files).map(([path, load]) => [
    path.slice('./sections/'.length, -'.vue'.length),
    load,
  ]),
)
