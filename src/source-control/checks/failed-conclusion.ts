/**
 * Tells which conclusions count as failed; null, for none yet, does not.
 */
const failures = ['failure', 'timed_out', 'cancelled', 'action_required', 'startup_failure']

export const isFailedConclusion = (conclusion: string | null) => conclusion !== null && failures.includes(conclusion)
