/*
 * Lets the user arrange the quick-launch entries. Loading fills items with what the home page
 * shows, adding and removing change that list and set hasChanges, and storing writes it in its
 * present order.
 */
import { translateKey } from '@/core/translations'
import { showErrorToast } from '@/ui/overlay'
import { ArrangementPage } from '../arrangement/arrangement-page'
import {
  listShownQuickLaunchModules,
  QUICK_LAUNCH_LIMIT,
  quickLaunchEntries,
  saveQuickLaunchSetting,
  type QuickLaunchEntry,
} from './quick-launch'

export class QuickLaunchSettingsPage extends ArrangementPage<QuickLaunchEntry> {
  protected readonly savedEvent = 'quickLaunchSetting'

  protected override async load() {
    this.items = await listShownQuickLaunchModules()
  }

  /**
   * Worked out from items at each read, so an entry taken out is offered again in its usual place.
   */
  get optional() {
    const chosen = new Set(this.items.map(({ id }) => id))
    return quickLaunchEntries.filter(({ id }) => !chosen.has(id))
  }

  add(entry: QuickLaunchEntry) {
    if (this.items.length >= QUICK_LAUNCH_LIMIT) {
      return showErrorToast(translateKey('common.application_limit'))
    }
    this.items.push(entry)
    this.hasChanges = true
  }

  remove(entry: QuickLaunchEntry) {
    this.items = this.items.filter(({ id }) => id !== entry.id)
    this.hasChanges = true
  }

  protected store() {
    return saveQuickLaunchSetting(this.items)
  }
}
