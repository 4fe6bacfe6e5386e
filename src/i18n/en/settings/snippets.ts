/**
 * Words the list and the editor for snippets, texts that replace a typed #name when a message is
 * sent. The # is written into the texts themselves, so {name} has to come without it: "plain"
 * gives "Delete #plain?". Three texts mention the sign and would have to change together. The
 * empty page has one title for a user without snippets and another for when none is chosen; the
 * description beginning with "Or" continues the second. The sample aliases show the comma form
 * that the hint asks for.
 */
export const snippets = {
  'settings.page.snippets.title': 'Snippets',

  'settings.snippets.sidebar.title': 'Snippets',
  'settings.snippets.sidebar.actions.create': 'New snippet',
  'settings.snippets.sidebar.empty.title': 'No snippets',
  'settings.snippets.sidebar.empty.description': 'A snippet is a text that you put into a message by typing # and its name.',
  'settings.snippets.sidebar.dialog.deleteTitle': 'Delete #{name}?',

  'settings.snippets.page.title.new': 'New snippet',
  'settings.snippets.page.empty.first': 'Write your first snippet',
  'settings.snippets.page.empty.title': 'Choose a snippet',
  'settings.snippets.page.empty.description': 'Or write one, for words that you use again and again.',
  'settings.snippets.page.toast.contentRequired': 'Write the text of the snippet.',
  'settings.snippets.page.field.content': 'Text',
  'settings.snippets.page.hint': 'It replaces the name when the message is sent. It can contain other snippets.',
  'settings.snippets.page.field.contentPlaceholder': 'Answer in plain words, and say what you are not sure of.',
  'settings.snippets.page.section.names': 'How you find it',
  'settings.snippets.page.field.name.hint': 'You type #{name} in a message.',
  'settings.snippets.page.field.aliases': 'Other names',
  'settings.snippets.page.field.aliases.hint': 'Separated by commas.',
  'settings.snippets.page.field.aliasesPlaceholder': 'plain, simple',
  'settings.snippets.page.field.descriptionPlaceholder': 'Shown beside its name',
} as const
