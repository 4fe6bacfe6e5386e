/*
 * Catches errors thrown while the tree below it renders, and shows a replacement in its place. A
 * function component looks up the translated words, since hooks can't be called in a class, and
 * hands them to the class component that React requires for catching. An error reaches the state
 * in two steps: first the error itself, so that the replacement can be drawn, then the component
 * stack once that is committed. Trying again clears both and renders the children anew.
 */
import { Component, type ErrorInfo, type ReactNode } from 'react'
import { useI18n } from '../i18n/i18n-provider'
import { copyTextToClipboard } from '../runtime/clipboard'
import { Button } from './button'
import { Card, CardContent, CardHeader, CardTitle } from './card'
import { describeError } from './describe-error'
import { Icon } from './icons/icon'

export type ErrorBoundaryStrings = {
  unknownError: string
  title: string
  description: string
  detailsSummary: string
  componentStackLabel: string
  tryAgain: string
  copied: string
  copy: string
}

type ErrorBoundaryProps = { fallback?: ReactNode; children?: ReactNode }

/** Around whole views: when drawing one fails, it alone is replaced, by `fallback` or by a card that can try again. */
export function ErrorBoundary(props: ErrorBoundaryProps) {
  const { t } = useI18n()
  const strings: ErrorBoundaryStrings = {
    unknownError: t('errorBoundary.state.unknownError'),
    title: t('errorBoundary.title'),
    description: t('errorBoundary.description'),
    detailsSummary: t('errorBoundary.actions.errorDetails'),
    componentStackLabel: t('errorBoundary.state.componentStackLabel'),
    tryAgain: t('common.tryAgain'),
    copied: t('errorBoundary.actions.copied'),
    copy: t('errorBoundary.actions.copy'),
  }
  return <ErrorBoundaryView strings={strings} {...props} />
}

/**
 * `hasError` stands apart from `error` because anything can be thrown: after `throw null` the
 * error is null, and only the flag tells that the children failed.
 */
type State = { hasError: boolean; error: unknown; errorInfo: ErrorInfo | null; copied: boolean }

/** With an arrow of our own in place of the browser's. */
const summaryClasses =
  'flex items-center gap-1 rounded-sm text-muted-foreground hover:text-foreground active:text-foreground ' +
  '[&::-webkit-details-marker]:hidden'

/**
 * Both the state at the start and what `tryAgain` goes back to, so a new field of the state needs
 * its resting value here.
 */
const noError: State = { hasError: false, error: null, errorInfo: null, copied: false }

class ErrorBoundaryView extends Component<ErrorBoundaryProps & { strings: ErrorBoundaryStrings }, State> {
  override state = noError

  static getDerivedStateFromError(error: unknown): Partial<State> {
    // React calls this while rendering, so it must stay free of side effects. The component stack
    // isn't known yet, and `errorInfo` is still null in the first drawing of the card.
    return { hasError: true, error }
  }

  override componentDidCatch(error: unknown, errorInfo: ErrorInfo) {
    // Runs after the replacement is committed, and draws the card a second time, now with the
    // component stack. Resetting `copied` keeps the button from claiming that this new error was
    // copied.
    this.setState({ error, errorInfo, copied: false })
    console.error('Error caught by boundary:', error, errorInfo)
  }

  /**
   * The failed children were unmounted, so they start over with fresh state. If they throw again,
   * the card comes back.
   */
  tryAgain = () => this.setState(noError)

  /**
   * An arrow function as a field, like `tryAgain`, because both are passed as bare click handlers
   * and need their `this`.
   */
  copy = async () => {
    const { unknownError, componentStackLabel } = this.props.strings
    const { error, errorInfo } = this.state
    const report = describeError(error, { unknownError, componentStackLabel, componentStack: errorInfo?.componentStack })
    const { ok } = await copyTextToClipboard(report)
    // After a failed copy the button keeps its label, and the error can still be selected in the
    // details.
    if (!ok) return
    this.setState({ copied: true })
    setTimeout(() => this.setState({ copied: false }), 1500)
  }

  override render() {
    const { strings, fallback, children } = this.props
    const { hasError, error, errorInfo, copied } = this.state
    if (!hasError) return children
    // Compared with undefined, so that `fallback={null}` shows nothing at all instead of the card.
    if (fallback !== undefined) return fallback
    const componentStack = errorInfo?.componentStack
    return (
      <div className="flex h-full overflow-y-auto p-4 [#root>&]:h-dvh">
        <Card className="m-auto w-full max-w-md">
          <CardHeader className="justify-items-center text-center text-balance">
            <CardTitle className="flex items-center gap-2 text-error">
              <Icon name="error-warning" />
              {strings.title}
            </CardTitle>
          </CardHeader>
          <CardContent className="flex flex-col gap-4">
            <p className="text-center text-meta text-balance text-muted-foreground">{strings.description}</p>
            {error != null && (
              <details className="group text-meta">
                <summary className={summaryClasses}>
                  <Icon name="arrow-right-s" className="group-open:rotate-90 rtl:group-open:-rotate-90" />
                  {strings.detailsSummary}
                </summary>
                <pre
                  dir="ltr"
                  tabIndex={0}
                  className="mt-2 max-h-48 overflow-auto rounded-lg bg-muted p-3 font-mono text-code whitespace-pre-wrap wrap-anywhere"
                >
                  {String(error)}
                  {componentStack && `\n\n${strings.componentStackLabel}${componentStack}`}
                </pre>
              </details>
            )}
            <div className="flex gap-2">
              <Button variant="outline" className="flex-1" onClick={this.tryAgain}>
                <Icon name="restart" />
                {strings.tryAgain}
              </Button>
              <Button variant="outline" className="flex-1" onClick={this.copy}>
                {copied ? strings.copied : strings.copy}
              </Button>
            </div>
          </CardContent>
        </Card>
      </div>
    )
  }
}
