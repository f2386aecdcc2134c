import { Model } from '@/core/model'
import { RequestError } from '@/core/requests'
import { reasonOf } from '@/core/text'
import { translateKey } from '@/core/translations'
import { StorageFullError } from '@/platform/files'

/** What the overlay was last asked to show. `custom` and `system` let a caller close only what it opened. */
type DialogType =
  | 'custom'
  | 'dismiss'
  | 'error'
  | 'info'
  | 'none'
  | 'normal'
  | 'progress'
  | 'success'
  | 'system'
  | 'toast'
  | 'warning'

interface OverlayContent {
  look: 'error' | 'info' | 'success' | 'warning' | 'text' | 'loading' | 'progress'
  text: string
  /** From 0 to 1. */
  fraction?: number
  closeOnTap?: boolean
  /** Ends the work that it tells of. */
  cancel?: (() => void) | undefined
}

const toastDuration = 2000
const snackBarDuration = 4000
/**
 * What came later than that nobody has read yet: the second tap of a double tap doesn't take it away, nor the page that
 * closes because of it.
 */
const readingTime = 300
/** A `warning` stands on orange. */
type SnackBarKind = 'error' | 'warning'

interface Shown {
  kind: DialogType
  content: OverlayContent
}

/** The one box above everything: each message or loading indicator replaces the one before. */
export class Overlay extends Model {
  kind: DialogType = 'none'
  content: OverlayContent | undefined
  /** Counts what was shown: the same message twice is still a new one. */
  count = 0
  snackBar = ''
  snackBarKind: SnackBarKind = 'error'
  /** A message that a job has covered before anybody passed over it. */
  private covered: Shown | undefined
  /** How many questions lie open that must be answered before anything goes on. */
  private questions = 0
  /** A job that goes on behind them, or waits for them. */
  private aside: Shown | undefined
  private shownAt = 0
  private snackBarShownAt = 0
  private closing: ReturnType<typeof setTimeout> | undefined
  private snackBarClosing: ReturnType<typeof setTimeout> | undefined

  /** While a job runs, nothing below can be used. */
  get blocks() {
    return !!this.content && isJob(this.content)
  }

  /** Work runs, or waits for an answer. */
  get isBusy() {
    return this.blocks || this.questions > 0
  }

  /** A message that waits to be read. */
  get closable() {
    return !this.blocks && Boolean(this.content?.closeOnTap)
  }

  show(kind: DialogType, content: OverlayContent, duration?: number) {
    if (this.questions && isJob(content)) {
      this.aside = { kind, content }
      return
    }
    clearTimeout(this.closing)
    const before = this.closable && this.content && { kind: this.kind, content: this.content }
    this.kind = kind
    this.content = content
    this.covered = this.blocks ? before || this.covered : undefined
    this.count += 1
    this.shownAt = Date.now()
    if (duration) this.closing = setTimeout(() => this.hide(), duration)
  }

  hide() {
    clearTimeout(this.closing)
    const { covered } = this
    this.covered = undefined
    this.content = undefined
    if (covered) this.show(covered.kind, covered.content)
  }

  /** What a message of that kind told is over, also if a job covers it. */
  dismiss(kind?: DialogType) {
    if (kind && kind === this.covered?.kind) this.covered = undefined
    if (kind && kind === this.aside?.kind) this.aside = undefined
    if (kind && kind !== this.kind) return
    this.kind = 'dismiss'
    this.hide()
  }

  /** Closes what tells of a job, which is known by what cancels it. */
  endJob(cancel: () => void) {
    if (this.aside?.content.cancel === cancel) this.aside = undefined
    if (this.content?.cancel === cancel) this.dismiss()
  }

  /** Until its end no job lies over the question, whoever began it. */
  beginQuestion() {
    const { kind, content, blocks } = this
    if (blocks && content) {
      this.dismiss()
      this.aside = { kind, content }
    }
    this.questions += 1
  }

  endQuestion() {
    this.questions -= 1
    const { aside } = this
    if (this.questions || !aside) return
    this.aside = undefined
    this.show(aside.kind, aside.content)
  }

  /** The user goes on, and so has read what waited for it. */
  passOver() {
    if (this.closable && Date.now() - this.shownAt >= readingTime) this.hide()
  }

  /** He is elsewhere, or mends what the bar speaks of. */
  passOverSnackBar() {
    if (Date.now() - this.snackBarShownAt >= readingTime) this.hideSnackBar()
  }

  hideSnackBar() {
    clearTimeout(this.snackBarClosing)
    this.snackBar = ''
  }

  showSnackBar(text: string, kind: SnackBarKind) {
    this.hideSnackBar()
    this.snackBar = text
    this.snackBarKind = kind
    this.snackBarShownAt = Date.now()
    this.snackBarClosing = setTimeout(() => this.hideSnackBar(), snackBarDuration)
  }
}

const isJob = ({ look }: OverlayContent) => look === 'loading' || look === 'progress'

export const overlay = new Overlay()

type MaybeText = string | null | undefined

/** Stays until the user goes on. */
export function showErrorToast(text: MaybeText) {
  if (text) overlay.show('error', { look: 'error', text, closeOnTap: true })
}

/** `title` stands above the reason. */
export function showFailure(error: unknown, title = '') {
  const isFull = error instanceof StorageFullError
  const message = isFull ? translateKey('common.storage_full') : reasonOf(error)
  // Nobody waits any more for what ended with the sign-out, which has no message.
  if (message) showErrorToast(title ? `${title}\n${message}` : message)
}

/** For what a page can do without. Any other error goes on: without an answer the page fails, and can be tried again. */
export function showRefusalOrThrow(error: unknown) {
  if (!(error instanceof RequestError) || error.mayHaveArrived) throw error
  showFailure(error)
}

/** Stays until the user goes on. */
export function showWarningToast(text: MaybeText) {
  if (text) overlay.show('warning', { look: 'warning', text, closeOnTap: true })
}

export function showInfoToast(text: MaybeText) {
  if (text) overlay.show('info', { look: 'info', text }, toastDuration)
}

export function showSuccessToast(text: MaybeText) {
  if (text) overlay.show('success', { look: 'success', text }, toastDuration)
}

/** A message without an icon. */
export function showCenteredToast(text: MaybeText) {
  if (text) overlay.show('toast', { look: 'text', text }, toastDuration)
}

/** How far a long job is, from 0 to 1. */
export function showProgressToast(fraction: number, text: string, cancel?: () => void) {
  overlay.show('progress', { look: 'progress', text, fraction, cancel })
}

interface LoadingOptions {
  text?: string
  kind?: DialogType
  closeOnTap?: boolean
  /** Ends the work; without it the user can only wait. */
  cancel?: () => void
}

export function showLoading({
  text = '',
  kind = 'normal',
  closeOnTap = true,
  cancel,
}: LoadingOptions = {}) {
  overlay.show(kind, { look: 'loading', text, closeOnTap: closeOnTap && !cancel, cancel })
}

/** Closes what is shown; given a kind, only when that was shown last. */
export function dismissLoading({ kind }: { kind?: DialogType } = {}) {
  overlay.dismiss(kind)
}

/** A message at the lower edge for 4 seconds, or until the user mends the mistake that it speaks of. */
export function showErrorSnackBar(text: MaybeText, kind: SnackBarKind = 'error') {
  if (text) overlay.showSnackBar(text, kind)
}
