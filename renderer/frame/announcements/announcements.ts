import type { Announcement } from '#contracts/api/service'
import { recallList, rememberList } from '#renderer/page'

const KEY = 'quor-dismissed-announcements'
const KEPT = 50

/** A new version of an announcement shows again to who dismissed the old one. */
const announcementKey = ({ id, version }: Announcement) => `${id}@${version}`

/** Important ones first; only what can be dismissed ever goes. */
export function currentAnnouncement(items: Announcement[], dismissed: string[]) {
  const open = items.filter(item => !item.dismissible || !dismissed.includes(announcementKey(item)))
  return open.find(({ level }) => level === 'important') ?? open[0]
}

export const readDismissed = () => recallList(KEY).map(String)

/** Remembers the last fifty. */
export function dismiss(item: Announcement, dismissed: string[]) {
  const key = announcementKey(item)
  return rememberList(KEY, [...dismissed.filter(other => other !== key), key].slice(-KEPT))
}
