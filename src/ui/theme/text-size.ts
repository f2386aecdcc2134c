import { onAppStateChange } from '@/platform/app-state'

/** The size of the system's texts as long as the user has not changed it. */
const usualSize = 17
/** In percent; the layouts hold within them. */
const [smallest, largest] = [85, 130]

/** iOS tells the text size that the user has chosen only through a font of its own; Android scales texts by itself. */
export function followTextSize() {
  if (!CSS.supports('-webkit-touch-callout', 'none')) return
  applyTextSize()
  onAppStateChange((state) => state === 'resumed' && applyTextSize())
}

/** How much larger texts are drawn than the layouts ask for: those of the page itself are 14 units high. */
export function textScale() {
  return parseFloat(getComputedStyle(document.body).fontSize) / 14 || 1
}

function applyTextSize() {
  const sample = document.createElement('span')
  sample.style.cssText = 'font: -apple-system-body; -webkit-text-size-adjust: 100%'
  document.body.append(sample)
  const size = parseFloat(getComputedStyle(sample).fontSize)
  sample.remove()
  const percent = Math.min(Math.max((size / usualSize) * 100, smallest), largest)
  document.documentElement.style.setProperty('-webkit-text-size-adjust', `${percent}%`)
}
