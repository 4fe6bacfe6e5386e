/**
 * Words the dialog that stores a text as a plan among the project's notes. The action and the
 * dialog's title read alike but have separate keys, so either can change alone. The bare title key
 * is the heading, while the one under field labels the input. Saving, saved and failed follow one
 * attempt through to its end.
 */
export const saveProjectPlanDialog = {
  'saveProjectPlanDialog.action': 'Save as plan',
  'saveProjectPlanDialog.title': 'Save as plan',
  'saveProjectPlanDialog.description': 'It stands with the notes of the project, where the agent can carry it out.',
  'saveProjectPlanDialog.field.title': 'Title',
  'saveProjectPlanDialog.field.titlePlaceholder': 'What the plan is about',
  'saveProjectPlanDialog.field.contentPreview': 'Text',
  'saveProjectPlanDialog.actions.cancel': 'Cancel',
  'saveProjectPlanDialog.actions.save': 'Save',
  'saveProjectPlanDialog.actions.saving': 'Saving…',
  'saveProjectPlanDialog.saved': 'Plan saved',
  'saveProjectPlanDialog.failed': 'The plan could not be saved',
}
