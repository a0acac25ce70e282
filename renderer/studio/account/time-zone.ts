/** Such as "Central European Time · UTC+01:00". */
export function timeZoneText(locale: string, now = new Date()) {
  const zone = Intl.DateTimeFormat().resolvedOptions().timeZone
  // Plain UTC needs neither a name nor an offset.
  if (!zone || /^(Etc\/)?(UTC|GMT)$/.test(zone)) return 'UTC'
  const parts = new Intl.DateTimeFormat(locale, { timeZoneName: 'longGeneric' }).formatToParts(now)
  const name = parts.find(({ type }) => type === 'timeZoneName')?.value ?? zone
  // getTimezoneOffset counts minutes west, -60 for UTC+01:00, hence the minus.
  return `${name} · ${offsetText(-now.getTimezoneOffset())}`
}

/** Takes minutes east of UTC. */
export function offsetText(minutes: number) {
  // Splitting -210 itself would round down to -4 hours; 210 gives 3 and 30.
  const amount = Math.abs(minutes)
  const parts = [Math.floor(amount / 60), amount % 60].map(part => String(part).padStart(2, '0'))
  return `UTC${minutes < 0 ? '-' : '+'}${parts.join(':')}`
}
