/** Saving files, wherever that is asked for. */
export const filesSaving = {
  'filesView.toast.savingNotSupported': 'Files cannot be saved here.',
  'filesView.toast.writeFileFailed': 'The file could not be written.',

  'filesView.unsaved.title': 'Save your changes to “{name}”?',
  'filesView.unsaved.description': 'It has changes that are not saved yet.',
  'filesView.unsaved.changed': 'Somebody else has changed this file since you opened it. Saving replaces their text with yours.',
  'filesView.unsaved.missing': 'This file no longer exists. Saving creates it again.',
  'filesView.unsaved.failed': 'Saving failed: {reason}',
  'filesView.unsaved.saveChanges': 'Save',
  'filesView.unsaved.discard': 'Discard changes',
} as const
