import { defineAsyncComponent, type Component } from 'vue'
import { translateKey } from '@/core/translations'
import ConfirmDialog from './ConfirmDialog.vue'
import type { DateTimePart } from './date-time'
import { panels, type PanelOptions } from './panels'

const DateTimeSheet = defineAsyncComponent(() => import('./DateTimeSheet.vue'))
const TextInputSheet = defineAsyncComponent(() => import('./TextInputSheet.vue'))

/** `other`: the continue button. */
export type ConfirmResult = 'yes' | 'no' | 'cancel' | 'other'

/** Opens a component in a sheet at the lower edge. It closes by emitting `close` with the result. */
export function showBottomSheetPanel<Result = unknown>(
  component: Component,
  props: object = {},
  options: PanelOptions = {},
) {
  return panels.show({ kind: 'sheet', component, props, options }) as Promise<Result | undefined>
}

/** Opens a component in the middle of the screen. It closes by emitting `close` with the result. */
export function showDialogPanel<Result = unknown>(
  component: Component,
  props: object = {},
  options: PanelOptions = {},
) {
  return panels.show({ kind: 'dialog', component, props, options }) as Promise<Result | undefined>
}

/** Opens a component that slides in from the side, below the title bar. It closes by emitting `close` with the result. */
export function showSidePanel<Result = unknown>(component: Component, props: object = {}) {
  return panels.show({ kind: 'side', component, props, options: {} }) as Promise<Result | undefined>
}

export interface ConfirmOptions {
  /** What the question is about, one thing a line. */
  details?: readonly string[]
  yesText?: string
  noText?: string
  continueText?: string
  showCancel?: boolean
  showContinue?: boolean
}

/** Asks a question; the answer is undefined when the dialog is closed without a button. */
export function showConfirmDialog(message: string, options: ConfirmOptions = {}) {
  return showDialogPanel<ConfirmResult>(ConfirmDialog, { message, ...options })
}

/** Asks before an edited page closes. Yes: save; no: leave without saving; anything else: stay. */
export function showSaveConfirmDialog({ message = translateKey('common.save_confirm') } = {}) {
  return showConfirmDialog(message, {
    yesText: translateKey('common.save'),
    noText: translateKey('common.do_not_save'),
    showCancel: true,
  })
}

export interface TextInputOptions {
  initialText?: string
  autofocus?: boolean
  keyboard?: 'text' | 'numeric' | 'decimal' | 'tel' | 'email' | 'url'
  minimumLines?: number
  maximumLines?: number
  maximumLength?: number
  allowEmpty?: boolean
  /** Asked before a text is given up that the user has changed. */
  discardQuestion?: string
  /** Answers what remains of the typed text. */
  filter?: (text: string) => string
}

/** Asks for one text. */
export function showTextInputSheet(title: string, options: TextInputOptions = {}) {
  const closeOnOutsideTap = !options.discardQuestion
  return showBottomSheetPanel<string>(TextInputSheet, { title, ...options }, { closeOnOutsideTap })
}

/** The chosen day, or undefined when cancelled. */
export function pickDateValue(initial?: Date) {
  return pickDateTimeParts(['year', 'month', 'day'], initial)
}

export function pickDateTimeValue(initial?: Date) {
  return pickDateTimeParts(['year', 'month', 'day', 'hour', 'minute'], initial)
}

/** The chosen time of day, on the day of the initial value. */
export function pickTimeValue(initial?: Date) {
  return pickDateTimeParts(['hour', 'minute', 'second'], initial)
}

function pickDateTimeParts(parts: DateTimePart[], initial = new Date()) {
  return showBottomSheetPanel<Date>(DateTimeSheet, { parts, initial })
}
