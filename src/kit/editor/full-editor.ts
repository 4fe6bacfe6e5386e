import { lateModule } from '../../ui/late-module'

/** The editor with its library, the lists that it suggests from, and what it does for some keys. Of all late code it is wanted first. */
export const fullEditor = lateModule(
  async () => {
    const [{ ComposerEditor }, { isStyled }, { Suggestions }, { composerTypingAid }] = await Promise.all([
      import('./composer-editor'),
      import('./highlighting/collect-ranges'),
      import('./suggestions/suggestions'),
      import('./typing-aid'),
    ])
    return { ComposerEditor, isStyled, Suggestions, composerTypingAid }
  },
  { isUrgent: true },
)
