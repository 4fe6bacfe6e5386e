/** Marks that the icon set doesn't have, drawn on the same grid of 24 by 24. */
export const drawnIcons = {
  // As the boxes of `checkbox.tsx` look.
  checkbox:
    '<rect x="1.5" y="1.5" width="21" height="21" rx="6"/>' +
    '<path d="m7.2 12.4 3.2 3.2 6.4-6.8" fill="none" stroke="var(--primary-foreground)" stroke-width="2"/>',
  'checkbox-blank': '<rect x="2.25" y="2.25" width="19.5" height="19.5" rx="5.25" fill="none" stroke="currentColor" stroke-width="1.5"/>',
  cloudflare:
    '<path d="M6.5 18.5h8.6M4.9 15.1A3.6 3.6 0 0 1 7 8.4a5.2 5.2 0 0 1 9.9 1.2 4.6 4.6 0 0 1 4.6 4.4 4.5 4.5 0 0 1-2.9 4.3M4 18.5h-.6M9.5 15h7.3" ' +
    'fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round"/>',
  linear:
    '<path d="M5.6 5.6a9 9 0 0 1 12.8 12.8z"/>' +
    '<path d="M3.6 9.1 14.9 20.4M3.4 13.9l6.7 6.7" fill="none" stroke="currentColor" stroke-width="1.6" stroke-linecap="round"/>',
  morvalen:
    '<path d="M4 19V8.4l8 6.7 8-6.7V19" fill="none" stroke="currentColor" stroke-width="2.8" stroke-linecap="round" stroke-linejoin="round"/>' +
    '<circle cx="12" cy="6" r="2.3"/>',
} as const
