/** Zones that have got another name. Browsers still list some of them by the older one. */
const newerNames: Readonly<Record<string, string>> = {
  'Europe/Kiev': 'Europe/Kyiv',
  'Asia/Calcutta': 'Asia/Kolkata',
  'Asia/Saigon': 'Asia/Ho_Chi_Minh',
  'Asia/Rangoon': 'Asia/Yangon',
  'Asia/Katmandu': 'Asia/Kathmandu',
  'America/Godthab': 'America/Nuuk',
  'Atlantic/Faeroe': 'Atlantic/Faroe',
  'Pacific/Enderbury': 'Pacific/Kanton',
}

export const currentZoneName = (zone: string) => newerNames[zone] ?? zone

export const ownZone = () => currentZoneName(Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC')

const usualZones = ['UTC', 'Europe/Kyiv', 'Europe/London', 'Europe/Berlin', 'America/New_York', 'America/Los_Angeles', 'Asia/Tokyo']

/** All that can be chosen, the given one among them. */
export function listZones(chosen: string): string[] {
  return [...new Set([chosen, ...(Intl.supportedValuesOf?.('timeZone').map(currentZoneName) ?? usualZones)])].sort()
}
