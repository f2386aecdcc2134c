import { fireAppEvent, type EventBusType } from '@/core/events'
import { showSaveConfirmDialog } from '@/ui/dialogs'
import { showFailure } from '@/ui/overlay'
import { Page } from '@/ui/page'
import { moveTo } from '../drag-grid/move-to'

/** The user puts things of the home page into his order, which counts once it is saved. */
export abstract class ArrangementPage<Item> extends Page {
  items: Item[] = []
  hasChanges = false

  /** Tells the home page that it has to show another order. */
  protected abstract readonly savedEvent: EventBusType
  protected abstract store(): Promise<void>

  move(item: Item, target: Item) {
    moveTo(this.items, item, target)
    this.hasChanges = true
  }

  async save() {
    try {
      await this.store()
    } catch (error) {
      return showFailure(error)
    }
    this.hasChanges = false
    fireAppEvent(this.savedEvent)
  }

  async confirmLeave() {
    if (!this.hasChanges) return true
    const answer = await showSaveConfirmDialog()
    if (answer === 'yes') await this.save()
    return answer === 'no' || !this.hasChanges
  }
}
