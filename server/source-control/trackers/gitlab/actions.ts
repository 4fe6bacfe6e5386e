/*
 * Carries out changes to issues and merge requests through GitLab's REST interface, and finds out
 * afterwards whether a change was already made. `act` builds the address of the item once and then
 * sends what the type of the action calls for; a review has a function of its own because it takes
 * several calls. Changes tied to a commit either send its sha along or compare it first through
 * `requireHead`. `findDone` serves the case where a call went out but its outcome is unknown: it
 * looks for the result at GitLab and returns null when it finds none.
 */
import { z } from 'zod'
import type { HostRepository } from '../../../../src/contract/source-control'
import type { TrackerAction } from '../../../../src/contract/tracker-actions'
import { HttpFailure } from '../../../http/failure'
import type { HostClient } from '../host-client'
import type { ActOutcome } from '../hosting'
import { headMoved, isSameText } from '../outcomes'
import { readProject } from './projects'
import { pathOf, user } from './references'

const made = z.object({ iid: z.number(), web_url: z.string() })
const note = z.object({ id: z.number() })
const notAllowed = { code: 'not-allowed-there', host: 'GitLab' }
/**
 * GitLab keeps the draft state in the title. "Draft: Lamp", "[draft] Lamp" and "(Draft) Lamp" all
 * match, and the blanks after the mark are removed with it.
 */
const draftMark = /^\s*(\[draft\]|\(draft\)|draft:)\s*/i

export async function act(client: HostClient, repository: HostRepository, action: TrackerAction): Promise<ActOutcome> {
  const base = pathOf(repository)
  if (action.type === 'create-pull') {
    // "New lamp" becomes "Draft: New lamp", while "draft: New lamp" stays as it is and doesn't get
    // a second mark.
    const title = action.draft && !draftMark.test(action.title) ? `Draft: ${action.title}` : action.title
    // The request is posted to the project that has the head branch. If that is another one, the
    // target has to be given by its numeric id, which takes a call of its own.
    const { iid, web_url } = await client.read(`${pathOf(action.headRepo ?? repository)}/merge_requests`, made, {
      json: {
        title,
        description: action.body,
        source_branch: action.head,
        target_branch: action.base,
        ...(action.headRepo && { target_project_id: (await readProject(client, repository)).id }),
      },
    })
    return { number: iid, url: web_url }
  }
  const { number } = action
  const item = `${base}/${'kind' in action && action.kind === 'issue' ? 'issues' : 'merge_requests'}/${number}`
  const say = (body: string, path = 'notes') => client.read(`${item}/${path}`, z.unknown(), { json: { body } })
  const change = (fields: object) => client.read(item, made, { method: 'PUT', json: fields })
  switch (action.type) {
    case 'edit-pull':
      await change({ title: action.title, description: action.body })
      return { number }
    case 'merge': {
      // GitLab merges only if the head is still at this sha. `ask` hands back the status, so the
      // known refusals get words of their own before `requireSuccess` deals with the rest.
      const answer = await client.ask(`${item}/merge`, { method: 'PUT', json: { sha: action.headSha, squash: action.method === 'squash' } })
      if (answer.status === 409) throw headMoved()
      // GitLab's word for whoever may not merge, however good the sign-in.
      if (answer.status === 401) throw new HttpFailure(403, 'Your account may not merge this at GitLab.', notAllowed)
      if (answer.status === 405) throw new HttpFailure(422, 'GitLab can’t merge this as it is.', { code: 'not-mergeable', host: 'GitLab' })
      client.requireSuccess(answer)
      return { number }
    }
    case 'mark-ready': {
      // Changing a title sends no sha, so the head is compared beforehand. The same answer brings
      // the current title, from which just the mark is taken.
      const { title } = await requireHead(client, item, action.headSha)
      await change({ title: title.replace(draftMark, '') })
      return { number }
    }
    case 'review':
      return review(client, item, action)
    case 'comment':
      await say(action.body)
      return { number }
    case 'start-thread':
      await say(action.body, 'discussions')
      return { number }
    case 'reply':
      await say(action.body, `discussions/${encodeURIComponent(action.threadId)}/notes`)
      return { number }
    case 'resolve-thread':
      await client.read(`${item}/discussions/${encodeURIComponent(action.threadId)}`, z.unknown(), {
        method: 'PUT',
        json: { resolved: action.resolved },
      })
      return { number }
    case 'set-state':
      await change({ state_event: action.state === 'open' ? 'reopen' : 'close' })
      return { number }
    case 'change-labels':
      await change({ add_labels: action.add.join(','), remove_labels: action.remove.join(',') })
      return { number }
    case 'change-reviewers': {
      const { reviewers } = await client.read(item, z.object({ reviewers: z.array(user).nullish() }))
      // GitLab replaces the whole list, so the present reviewers have to be sent again. With 2 and
      // 3 there, 3 removed and 2 and 5 added, the set holds 2 and 5. Ids are compared as strings
      // and become numbers only when sent.
      const ids = new Set([...(reviewers ?? []).map(({ id }) => String(id)).filter((id) => !action.remove.includes(id)), ...action.add])
      // An empty list changes nothing there.
      await change({ reviewer_ids: ids.size > 0 ? [...ids].map(Number) : [0] })
      return { number }
    }
  }
}

async function requireHead(client: HostClient, item: string, headSha: string): Promise<{ title: string }> {
  const found = await client.read(item, z.object({ title: z.string(), sha: z.string().nullish() }))
  // A request without a sha is treated as moved too, since undefined equals no expected value.
  if (found.sha !== headSha) throw headMoved()
  return found
}

type Review = Extract<TrackerAction, { type: 'review' }>

/** The verdict and its text are two calls there. */
async function review(client: HostClient, item: string, { number, headSha, verdict, body }: Review): Promise<ActOutcome> {
  await requireHead(client, item, headSha)
  // GitLab reads a note of this form as a command. It carries no sha, so the check of the head
  // above has to come first.
  if (verdict === 'request-changes') await client.read(`${item}/notes`, z.unknown(), { json: { body: '/request_changes' } })
  else if (!(await hasApproved(client, item))) {
    // Reached only if the account hasn't approved yet. Approving once more therefore skips this
    // call and goes on to the text.
    const answer = await client.ask(`${item}/approve`, { json: { sha: headSha } })
    if (answer.status === 409) throw headMoved()
    if (answer.status === 401) throw new HttpFailure(403, 'Your account may not approve this at GitLab.', notAllowed)
    client.requireSuccess(answer)
  }
  if (!body.trim()) return { number }
  // The verdict stands by now. Failing the whole action would suggest that nothing had happened,
  // so a lost text is reported as a notice beside the success.
  try {
    await client.read(`${item}/notes`, note, { json: { body } })
    return { number }
  } catch (error) {
    return { number, notice: `The review was given, but its text was not posted. ${(error as Error).message}` }
  }
}

async function hasApproved(client: HostClient, item: string): Promise<boolean> {
  const { approved_by } = await client.read(`${item}/approvals`, z.object({ approved_by: z.array(z.object({ user })).default([]) }))
  // The account id is kept as text while GitLab sends numbers, so comparing them directly would
  // never match.
  return approved_by.some((one) => String(one.user.id) === client.account.accountId)
}

/** Whatever isn't listed here may be done twice without harm. */
export async function findDone(
  client: HostClient,
  repository: HostRepository,
  action: TrackerAction,
  since: number,
): Promise<ActOutcome | null> {
  const base = pathOf(repository)
  const writer = z.object({ id: z.number() }).nullish()
  // `since` is in milliseconds, like the result of `Date.parse`. A missing author turns into the
  // text "undefined" and so matches no account id.
  const isOwn = (one: z.output<typeof writer>, time: string) => String(one?.id) === client.account.accountId && Date.parse(time) >= since
  if (action.type === 'create-pull') {
    const query = new URLSearchParams({ state: 'all', scope: 'all', source_branch: action.head, target_branch: action.base })
    const pulls = await client.read(`${base}/merge_requests?${query}`, z.array(made.extend({ author: writer, created_at: z.string() })))
    const found = pulls.find(({ author, created_at }) => isOwn(author, created_at))
    return found ? { number: found.iid, url: found.web_url } : null
  }
  const item = `${base}/${'kind' in action && action.kind === 'issue' ? 'issues' : 'merge_requests'}/${action.number}`
  if (action.type === 'merge') {
    // The state is enough here: neither who merged it nor when is looked at.
    const { state } = await client.read(item, z.object({ state: z.string() }))
    return state === 'merged' ? { number: action.number } : null
  }
  // What goes on from here are comments, threads, replies and reviews with a text. Sending an edit
  // again writes the same title and body, so it isn't searched for.
  if (!('body' in action) || !action.body?.trim() || action.type === 'edit-pull') return null
  const { body } = action
  // Notes in threads are listed here as well, so one search covers comments, new threads and
  // replies. It sees the newest hundred.
  const notes = await client.read(
    `${item}/notes?sort=desc&order_by=created_at&per_page=100`,
    z.array(note.extend({ body: z.string(), author: writer, created_at: z.string() })),
  )
  // For a review, finding the text also proves the verdict, which is given before it. If only the
  // text is missing, the result is null, and `review` won't approve a second time when repeated.
  return notes.some((one) => isOwn(one.author, one.created_at) && isSameText(one.body, body)) ? { number: action.number } : null
}
