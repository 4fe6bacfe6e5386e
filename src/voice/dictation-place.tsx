import type { Composer } from '../chat/composer/composer-types'
import { useSpokenTexts } from '../chat/composer/content/spoken-texts'
import { useConfigStore } from '../config/config-store'
import { lateView } from '../ui/late-view'
import { isDictationSupported } from './is-dictation-supported'

const DictationControl = lateView(() => import('./dictation-control').then((module) => module.ComposerDictationControl), {
  isInFirstPicture: true,
})

/** Where the microphone will be in a composer's footer: it comes a moment after the other buttons, which stay where they are. */
export function DictationPlace({ composer }: { composer: Composer }) {
  const isEnabled = useConfigStore((config) => config.dictationEnabled)
  // Whoever changes the speech service in the middle of a sentence goes on speaking.
  const isDictating = useSpokenTexts((texts) => texts.length > 0)
  if (composer.target.side?.isActive || !(isEnabled || isDictating)) return null
  return (
    <div className={isDictationSupported() ? 'min-w-7 pointer-coarse:min-w-8' : 'contents'}>
      <DictationControl composer={composer} />
    </div>
  )
}
