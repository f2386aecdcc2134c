/** What can be painted in a colour. Pictures never are: a mail keeps theirs. */
const painted = [
  'color',
  'background-color',
  'border-top-color',
  'border-right-color',
  'border-bottom-color',
  'border-left-color',
]
const attributes = { color: 'color', bgcolor: 'background-color', text: 'color' }
const colouring = ['style', ...Object.keys(attributes)]
const coloured = colouring.map((name) => `[${name}]`).join()

/** Mails bring colours that were chosen for white paper: in the dark each becomes as light as it was dark. */
export function turnColours(page: Document, content: HTMLElement) {
  turnStyleSheets(page, content)
  for (const element of content.querySelectorAll<HTMLElement>(coloured)) turnElement(element)
}

/**
 * The same for a mail that is being written. It must leave as it was meant, so its elements stay as they are, and rules of the
 * page, which is no part of it, show them in other colours. Answers what has to be done when it has changed.
 */
export function showTurnedColours(page: Document, content: HTMLElement) {
  // Quoted tables have thousands of cells that look alike.
  const known = new Set<string>()
  const sheet = page.head.appendChild(page.createElement('style'))
  turnStyleSheets(page, content)
  return () => {
    for (const element of content.querySelectorAll<HTMLElement>(coloured)) {
      const colours = JSON.stringify(colouring.map((name) => element.getAttribute(name)))
      if (!known.has(colours)) sheet.append(...describe(element))
      known.add(colours)
    }
  }
}

function turnElement(element: HTMLElement) {
  turnStyle(element.style)
  for (const name of Object.keys(attributes)) {
    const value = element.getAttribute(name)
    if (value) element.setAttribute(name, opposite(value))
  }
}

function describe(element: HTMLElement) {
  const copy = element.cloneNode() as HTMLElement
  turnElement(copy)
  const style = painted.flatMap((name) => {
    const value = copy.style.getPropertyValue(name)
    return value ? [`${name}: ${value} !important`] : []
  })
  const own = element.getAttribute('style')
  return [
    ...(own && style.length ? [`[style=${CSS.escape(own)}] { ${style.join('; ')} }\n`] : []),
    // Like the attributes themselves, any other rule outdoes these.
    ...Object.entries(attributes).flatMap(([name, property]) => {
      const value = element.getAttribute(name)
      const turned = copy.getAttribute(name)
      return value ? [`:where([${name}=${CSS.escape(value)}]) { ${property}: ${turned} }\n`] : []
    }),
  ]
}

function turnStyleSheets(page: Document, content: HTMLElement) {
  for (const sheet of page.styleSheets) {
    if (content.contains(sheet.ownerNode)) turnRules(sheet.cssRules)
  }
}

function turnRules(rules: CSSRuleList) {
  for (const rule of rules) {
    if ('style' in rule) turnStyle(rule.style as CSSStyleDeclaration)
    if ('cssRules' in rule) turnRules(rule.cssRules as CSSRuleList)
  }
}

function turnStyle(style: CSSStyleDeclaration) {
  for (const name of painted) {
    const value = style.getPropertyValue(name)
    if (value) style.setProperty(name, opposite(value), style.getPropertyPriority(name))
  }
}

const turned = new Map<string, string>()

/** Keeps the hue. Words that name no colour of their own ("inherit") stay. */
function opposite(colour: string) {
  const known = turned.get(colour) ?? turn(colour)
  turned.set(colour, known)
  return known
}

function turn(colour: string) {
  const [red = 0, green = 0, blue = 0, alpha = 1] = readColour(colour)
  if (!alpha || /^currentcolor$/i.test(colour)) return colour
  const change = 255 - 2 * (0.213 * red + 0.715 * green + 0.072 * blue)
  const parts = [red, green, blue].map((part) => Math.min(Math.max(part + change, 0), 255))
  const hex = [...parts, alpha * 255].map((part) => Math.round(part).toString(16).padStart(2, '0'))
  // Attributes know no transparency.
  return `#${hex.slice(0, alpha < 1 ? 4 : 3).join('')}`
}

/** Red, green and blue up to 255, and how opaque; one that can't be read is transparent. */
function readColour(colour: string) {
  const pen = document.createElement('canvas').getContext('2d')
  if (!pen) return [0, 0, 0, 0]
  pen.fillStyle = 'transparent'
  pen.fillStyle = colour
  const text = `${pen.fillStyle}`
  const hex = /^#(..)(..)(..)$/.exec(text)?.slice(1)
  if (hex) return hex.map((part) => Number.parseInt(part, 16))
  return /^rgba\((.+)\)$/.exec(text)?.[1]?.split(',').map(Number) ?? [0, 0, 0, 0]
}
