/*
 * Catches what the children throw while rendering and shows a card with the error in their place.
 * The card goes when its button is pressed or the session changes, both through the same reset. A
 * reset only clears the state: the children are mounted again, and if they throw again the card
 * returns.
 */
import { Component, type ReactNode } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { Button } from '../../../ui/button'
import { Card, CardContent, CardHeader, CardTitle } from '../../../ui/card'
import { Icon } from '../../../ui/icons/icon'

type Props = { sessionId: string | null; children: ReactNode }
/**
 * The flag is kept apart from the error because null or undefined can be thrown too, and the error
 * alone would then look like none.
 */
type State = { hasError: boolean; error: unknown }

const noError: State = { hasError: false, error: null }

/** An error in one session doesn't keep the next one from showing. */
export class ChatErrorBoundary extends Component<Props, State> {
  override state = noError

  static getDerivedStateFromError(error: unknown): State {
    return { hasError: true, error }
  }

  /**
   * The error must have been there before this update. If going from session A to B makes B throw,
   * before.hasError is false and the card stays, where a reset would only run into the same error
   * again. Going on to C finds it true and resets.
   */
  override componentDidUpdate(previous: Props, before: State) {
    if (before.hasError && this.state.hasError && previous.sessionId !== this.props.sessionId) this.handleReset()
  }

  /**
   * An arrow function, so it keeps its this when the card calls it as onReset.
   */
  handleReset = () => this.setState(noError)

  override render() {
    const { sessionId, children } = this.props
    return this.state.hasError ? <RecoveryCard sessionId={sessionId} error={this.state.error} onReset={this.handleReset} /> : children
  }
}

/**
 * A function of its own because a class can't call useI18n. A falsy error leaves out the details;
 * an Error shows as its name and message, without the stack.
 */
function RecoveryCard({ sessionId, error, onReset }: { sessionId: string | null; error: unknown; onReset(): void }) {
  const { t } = useI18n()
  return (
    <div role="alert" className="flex min-h-0 grow overflow-y-auto p-4">
      <Card className="m-auto w-full max-w-md">
        <CardHeader className="justify-items-center text-center">
          <CardTitle className="flex items-center gap-2 text-destructive">
            <Icon name="chat-3" />
            {t('chat.errorBoundary.title')}
          </CardTitle>
        </CardHeader>
        <CardContent className="flex flex-col gap-3 text-center text-meta text-muted-foreground">
          <p className="text-balance">{t('chat.errorBoundary.description')}</p>
          {sessionId && (
            <p className="text-micro">
              {t('chat.errorBoundary.sessionLabel')}: <bdi>{sessionId}</bdi>
            </p>
          )}
          {Boolean(error) && (
            <details className="rounded-lg bg-muted p-3 text-start font-mono">
              <summary className="rounded-sm hover:text-foreground">{t('chat.errorBoundary.detailsSummary')}</summary>
              <pre dir="ltr" tabIndex={0} className="mt-2 max-h-48 overflow-auto whitespace-pre-wrap wrap-anywhere">
                {String(error)}
              </pre>
            </details>
          )}
          <Button variant="outline" onClick={onReset}>
            <Icon name="restart" />
            {t('chat.errorBoundary.resetAction')}
          </Button>
          <p className="text-micro">{t('chat.errorBoundary.persistentHint')}</p>
        </CardContent>
      </Card>
    </div>
  )
}
