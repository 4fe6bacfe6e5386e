export const opencodeCompatibility = {
  'opencodeCompatibility.title': 'This OpenCode is too old',
  'opencodeCompatibility.bundled': 'Morvalen needs OpenCode {minimum} or later. Update Morvalen, which brings it along.',
  'opencodeCompatibility.external': 'Morvalen needs OpenCode {minimum} or later. Update the one that runs by itself, then restart it.',
  'opencodeCompatibility.local': 'Morvalen needs OpenCode {minimum} or later. Update it and restart it here, or choose another program.',
} as const
