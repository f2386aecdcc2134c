/** What can be painted in a colour. Pictures never are: a mail keeps theirs. */
const painted = [
  'color',
  'background-color',
  'border-top-color',
  'border-right-color',
  'border-bottom-color',
  'border-left-color',
]
const attributes = { color: 'color', bgcolor: 'background-color' }
const colouring = ['style', ...Object.keys(attributes)]
const coloured = colouring.map((name) => `[${name}]`).join()

/** With as many rules as some mails have colours, a browser would need minutes: they show none. */
const MOST_RULES = 5000
const colourless = `${coloured} { color: inherit !important; background-color: transparent !important }`

/** The class of the style sheets that are for the dark only. */
export const NIGHT = 'night'

/**
 * Mails bring colours that were chosen for white paper: in the dark each becomes as light as it was dark. The mail itself stays
 * as it is, for it may leave or be copied from: rules of the page, which is no part of it, show it in other colours. Answers
 * what has to be done when it has changed.
 */
export function showTurnedColours(page: Document, content: HTMLElement) {
  // Quoted tables have thousands of cells that look alike.
  const known = new Set<string>()
  let count = 0
  const sheet = page.head.appendChild(newNightSheet(page))
  for (const own of content.querySelectorAll('style')) {
    const copy = newNightSheet(page, own)
    page.body.append(copy)
    turnRules(copy.sheet?.cssRules)
  }
  for (const type of ['copy', 'cut']) page.addEventListener(type, () => showPaper(page))
  page.addEventListener('beforeinput', (event) => {
    // In a long mail each letter would be late.
    const isTyping = /^insert(Composition)?Text$/.test(event.inputType)
    const isLetter = isTyping ? page.getSelection()?.isCollapsed : isDeletionWithinText(event)
    if (!isLetter) showPaper(page)
  })
  return () => {
    for (const element of content.querySelectorAll<HTMLElement>('[style*="important"]')) {
      giveWay(element.style)
    }
    const rules: string[] = []
    for (const element of content.querySelectorAll<HTMLElement>(coloured)) {
      const colours = JSON.stringify(colouring.map((name) => element.getAttribute(name)))
      if (!known.has(colours)) rules.push(...describe(element))
      known.add(colours)
    }
    count += rules.length
    if (count > MOST_RULES) sheet.textContent = colourless
    // The browser reads the whole sheet anew each time.
    else if (rules.length) sheet.append(rules.join(''))
  }
}

/**
 * What is copied, or joined with another line, takes along the colours in which it shows just then, and would be unreadable
 * on paper. Nobody sees them change.
 */
export function showPaper(page: Document) {
  const sheets = page.querySelectorAll<HTMLStyleElement>(`style.${NIGHT}`)
  for (const sheet of sheets) sheet.disabled = true
  requestAnimationFrame(() => {
    for (const sheet of sheets) sheet.disabled = false
  })
}

/** It joins nothing with another line. */
function isDeletionWithinText(event: InputEvent) {
  const [range] = event.getTargetRanges()
  const isText = range?.startContainer.nodeType === Node.TEXT_NODE
  const isWithin = isText && range.startContainer === range.endContainer
  return isWithin && event.inputType.startsWith('deleteContent')
}

/** No rule outdoes what an element itself calls important. */
function giveWay(style: CSSStyleDeclaration) {
  for (const name of painted) {
    if (style.getPropertyPriority(name)) style.setProperty(name, style.getPropertyValue(name))
  }
}

function newNightSheet(page: Document, { textContent = '', media = '' } = {}) {
  return Object.assign(page.createElement('style'), { className: NIGHT, textContent, media })
}

function describe(element: HTMLElement) {
  const own = element.getAttribute('style')
  const colours = turnStyle(element.style, '!important')
  return [
    // Like the mail's own, one that counts more still does, and any rule outdoes an attribute.
    ...(own && colours ? [`:where([style=${CSS.escape(own)}]) { ${colours} }\n`] : []),
    ...Object.entries(attributes).flatMap(([name, property]) => {
      const value = element.getAttribute(name)
      const colour = value && `${property}: ${opposite(value)}`
      return colour ? [`:where([${name}=${CSS.escape(value)}]) { ${colour} }\n`] : []
    }),
  ]
}

/** Leaves nothing but the colours. */
function turnRules(rules: CSSRuleList | undefined) {
  for (const rule of rules ?? []) {
    if ('selectorText' in rule) {
      const { style } = rule as CSSStyleRule
      style.cssText = turnStyle(style)
    }
    if ('cssRules' in rule) turnRules(rule.cssRules as CSSRuleList)
  }
}

function turnStyle(style: CSSStyleDeclaration, priority?: string) {
  const colours = painted.flatMap((name) => {
    const value = style.getPropertyValue(name)
    const weight = priority ?? (style.getPropertyPriority(name) && '!important')
    return value ? [`${name}: ${opposite(value)} ${weight}`] : []
  })
  return colours.join('; ')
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
