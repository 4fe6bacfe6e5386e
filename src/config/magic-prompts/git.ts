// Texts for commits, pull requests and conflicts. Each task has a text that shows in the transcript and instructions that
// only the agent reads.

export const gitPrompts = {
  // The request for a commit message.
  'git.commit.generate.visible': {
    placeholders: [],
    template: 'Write a commit message for the selected changes.',
  },
  // How the commit message is written. The diffs of the files follow it.
  'git.commit.generate.instructions': {
    placeholders: ['selected_files', 'recent_commits'],
    template: `Write the message for one commit that holds exactly these files:
{{selected_files}}

The newest commits of this repository, as a model for tone, language and prefixes:
{{recent_commits}}

Rules:
- Judge by the diffs. Where you have none, read them first, and don't change anything.
- The subject says what the commit does, in the imperative, in at most 72 characters and without a full stop. Use a prefix such as "fix:" only if the commits above do.
- The highlights name what a reader of the history would want to know: reasons, changed behaviour, consequences. One short sentence each, at most three, and none for a small commit whose subject says it all.
- Say nothing that the diffs don't show.

Answer with this JSON object and nothing else:
{"subject": "...", "highlights": ["..."]}`,
  },

  // The request for the text of a pull or merge request, as it shows in the transcript.
  'git.pr.generate.visible': {
    placeholders: ['change_request'],
    template: 'Write the title and the description of a {{change_request}} for this branch.',
  },
  // How title and description are written.
  'git.pr.generate.instructions': {
    placeholders: ['base_branch', 'head_branch', 'commits', 'changed_files', 'additional_context_block', 'pr_template_block'],
    template: `Describe what merging "{{head_branch}}" into "{{base_branch}}" brings.

Commits:
{{commits}}

Changed files:
{{changed_files}}{{additional_context_block}}{{pr_template_block}}

Rules:
- The title says in at most 72 characters what changes for the people who use or maintain the project.
- The body is Markdown for reviewers: why the change is needed, what it does, and what to look at closely. Mention how it was tested only if the commits say so.
- Where a template is given, keep its headings and order, fill them in, and leave out the parts that don't apply.
- Sum up instead of listing the commits again. Say nothing that they don't show.

Answer with this JSON object and nothing else:
{"title": "...", "body": "..."}`,
  },

  // The request to resolve the conflicts of a merge or rebase, as it shows in the transcript.
  'git.conflict.resolve.visible': {
    placeholders: ['operation_label', 'head_ref'],
    template: 'Resolve the conflicts of the {{operation_label}} with {{head_ref}}.',
  },
  // How the conflicts of a merge or rebase are resolved. The details of the conflict follow as JSON.
  'git.conflict.resolve.instructions': {
    placeholders: ['operation_label', 'directory', 'operation', 'head_info', 'continue_cmd'],
    template: `A {{operation_label}} has stopped on conflicts.

Repository: {{directory}}
Operation: {{operation}}
Stopped at: {{head_info}}

1. Look at each conflicted file, at its surroundings and at the commits of both sides, until you know what each side wanted.
2. Edit the files so that both intentions hold. Where they exclude each other, don't guess: describe the choice and ask.
3. Make sure that no conflict markers are left, and run the checks that cover the files, if the project has any.
4. Stage the resolved files, and nothing else.
5. Sum up file by file how you resolved it. Then ask before you finish the operation with: {{continue_cmd}}

Never abort the operation, reset, or discard changes without being asked to.`,
  },

  // The request to resolve the conflicts of a cherry-pick, as it shows in the transcript.
  'git.integrate.cherrypick.resolve.visible': {
    placeholders: ['current_commit', 'target_branch'],
    template: 'Resolve the conflicts of commit {{current_commit}} on its way to {{target_branch}}.',
  },
  // How the conflicts of a cherry-pick are resolved. The details of the conflict follow as JSON.
  'git.integrate.cherrypick.resolve.instructions': {
    placeholders: ['repo_root', 'temp_worktree_path', 'source_branch', 'target_branch', 'current_commit'],
    template: `Commits of "{{source_branch}}" are being cherry-picked onto "{{target_branch}}", and {{current_commit}} has conflicts.

Repository: {{repo_root}}
The cherry-pick takes place in this temporary worktree, and only there you may change files: {{temp_worktree_path}}

1. Read what the commit changed, and what the target branch has in the same places.
2. Edit the conflicted files so that the commit's purpose holds on the target branch. Bring along nothing else of the source branch.
3. Make sure that no conflict markers are left, and stage the resolved files.
4. Don't commit, continue, skip or abort the cherry-pick: that is done in the application once you are finished.
5. Sum up file by file how you resolved it, and name what should be checked.`,
  },
} as const
