/**
 * Texts for the notice in place of a part of the window that failed. The description tells people
 * that their work is kept and that they can try again, so both must hold wherever it is shown. The
 * label of the component stack ends in a colon, as the stack follows it.
 */
export const errorBoundary = {
  'errorBoundary.title': 'This part of the window stopped working',
  'errorBoundary.description': 'Your work is safe. Try again, or copy the details for a report.',
  'errorBoundary.actions.errorDetails': 'Details',
  'errorBoundary.actions.copy': 'Copy details',
  'errorBoundary.actions.copied': 'Copied',
  'errorBoundary.state.unknownError': 'Unknown error',
  'errorBoundary.state.componentStackLabel': 'Component stack:',
} as const
