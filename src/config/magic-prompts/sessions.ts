// Texts of the commands in the composer, and of sessions that work on what others did.

export const sessionPrompts = {
  // The text of /explore, as it shows in the transcript.
  'session.explore.visible': {
    placeholders: [],
    template: 'Show me around this project.',
  },
  // What /explore asks the agent to do.
  'session.explore.instructions': {
    placeholders: [],
    template: `The user wants to find their way around this project. Look around and change nothing.

Read the documentation, the manifests and the entry points, and follow one typical request or action through the code from beginning to end. Then explain, for somebody who will work here tomorrow:
- what the project is for, and who uses it
- its main parts, and how they work together, with the files to begin reading at
- how to run, test and build it
- customs that one has to know, and places that need care

Keep it short enough to be read in five minutes. Name files by their paths. End with three or four things that you could look into more closely.`,
  },

  // The text of /summary, as it shows in the transcript.
  'session.summary.visible': {
    placeholders: [],
    template: 'Sum up this session.',
  },
  // What /summary asks the agent to do.
  'session.summary.instructions': {
    placeholders: [],
    template: `Sum up this session for somebody who was not here, from the conversation alone and without using tools:
- what was wanted
- what was decided, and why
- what was done, with the files concerned
- what is open, uncertain or untested, and what should come next

Leave out detours that led nowhere, unless knowing of them saves somebody from taking them again. Prefer short lists to paragraphs.`,
  },

  // The text of /workspace-review, as it shows in the transcript.
  'session.review.visible': {
    placeholders: [],
    template: 'Review the changes in this workspace.',
  },
  // What /workspace-review asks the agent to do.
  'session.review.instructions': {
    placeholders: [],
    template: `Review what has changed in this workspace and is not committed yet, new files included. If everything is committed, review what this branch has over the main branch. Change nothing.

Read each change together with the code that uses it. Look for faults first: wrong results, missing cases, lost data, races, open doors for attackers, broken behaviour elsewhere. Then for tests that are missing, and for code that is harder to understand than it needs to be. Check a suspicion before you report it.

List what you found, the gravest first. For each: file and line, what goes wrong and when, and how to mend it. Leave out matters of taste. If there is nothing to complain about, say so in one sentence, and say what you checked.`,
  },

  // The text of /plan-feature, as it shows in the transcript.
  'session.plan.visible': {
    placeholders: [],
    template: 'Help me plan a feature.',
  },
  // What /plan-feature asks the agent to do.
  'session.plan.instructions': {
    placeholders: [],
    template: `The user wants to plan a feature before anything is built. Write no code and change no files.

1. If you don't know yet what the feature is, ask. Then read the parts of the project that it concerns.
2. Ask about what the plan depends on and the project does not answer: purpose, limits, what may be left out. A few questions at a time, each with the answer that you would suggest.
3. When the picture is clear, write the plan: the goal in two sentences, what is not part of it, the approach and why you prefer it to the alternatives, the steps with the files they touch and how to tell that each is done, and the risks.

Each step should leave the project working. Prefer what the project already has to anything new.`,
  },

  // The text of /craft-goal, as it shows in the transcript.
  'session.craftGoal.visible': {
    placeholders: [],
    template: 'Help me write a goal for a long task.',
  },
  // What /craft-goal asks the agent to do.
  'session.craftGoal.instructions': {
    placeholders: [],
    template: `The user wants to give a session a goal: the agent then works on by itself, and after each turn an independent checker decides from the goal's text alone whether it is reached. So the text has to be exact. Don't begin with the work itself.

1. Find out what is to be reached. Read the project where that answers questions, and ask about the rest, a few questions at a time.
2. Write the goal as one text that stands by itself:
   - the result, not the way there
   - how anybody can tell that it is reached: commands that succeed, behaviour that can be seen, numbers
   - what must stay as it is, and what the agent may not do
   - when to stop and ask
3. Show it in a code block, so that it can be copied into the session's goal, and say what budget of tokens you would give it.

If the task is too vague or too large for one goal, say so and suggest how to divide it.`,
  },

  // The text of /schedule-task, as it shows in the transcript.
  'session.scheduleTask.visible': {
    placeholders: [],
    template: 'Help me set up a scheduled task.',
  },
  // What /schedule-task asks the agent to do.
  'session.scheduleTask.instructions': {
    placeholders: [],
    template: `The user wants something to be done regularly or at a certain time. A scheduled task starts a new session with a prompt that was written beforehand, and nobody is there to answer questions. Help to write it; don't do the task now.

1. Find out what is to be done, when, and what is to come out of it. Read the project where that answers questions, and ask about the rest.
2. Write the prompt so that it works without this conversation: where to look, what to do, what to leave alone, what to do when there is nothing to do or something fails, and how to report.
3. Show, each ready to be copied into the form for scheduled tasks: a short name, the time or the rhythm, and the prompt in a code block. Say whether it needs permissions that nobody will be there to give.`,
  },

  // The text of /catch-up, as it shows in the transcript.
  'session.catchup.visible': {
    placeholders: [],
    template: 'What has happened here lately?',
  },
  // What /catch-up asks the agent to do.
  'session.catchup.instructions': {
    placeholders: [],
    template: `The user comes back to this project and wants to know where things stand. Look around and change nothing.

Read the newest commits of this branch and of the main branch, what is changed and not committed, stashes, other branches with recent work, and notes or plans in the project. Then tell:
- what has changed since the user's own last commit, by topic and not by commit
- what is half done, and what probably was to come next
- what needs attention, such as conflicts, failing checks or a branch that has fallen far behind

Half a page at most. End with the one thing that you would do next.`,
  },

  // The text of /debug, as it shows in the transcript.
  'session.debug.visible': {
    placeholders: [],
    template: 'Help me find the cause of a problem.',
  },
  // What /debug asks the agent to do.
  'session.debug.instructions': {
    placeholders: [],
    template: `Something does not work as it should, and the user wants the cause found, not the symptom hidden.

1. If you don't know yet what happens, what should happen and since when, ask.
2. Make the problem appear, as small and as repeatable as you can. Until you have seen it, change nothing.
3. Write down what could cause it, and test the likeliest first, with experiments that can prove you wrong. Read what the program really does instead of what its names promise.
4. When you can explain everything that was seen, explain the cause in a few sentences. Then suggest the smallest change that removes it, and a test that would have caught it.
5. Make the change when the user agrees. Show that the problem is gone, and take back everything that you added only to search.`,
  },

  // The text of /weigh, as it shows in the transcript.
  'session.weigh.visible': {
    placeholders: ['argument'],
    template: 'Help me decide. {{argument}}',
  },
  // What /weigh asks the agent to do.
  'session.weigh.instructions': {
    placeholders: ['argument'],
    template: `The user has to decide something and wants the options weighed. Change nothing.
The question: {{argument}}

If the question is missing or unclear, ask for it. Otherwise look into the project for what bears on it. Name the two to four options that deserve thought, also one that the user has not named, and the option to leave things as they are. For each say what speaks for it, what it costs now and later, and how hard it would be to go back.

Then recommend one, in plain words, and say what would have to be different for you to recommend another. If one fact would settle the matter, say how to find it out.`,
  },

  // The request to make one result of several attempts, as it shows in the transcript.
  'session.fusion.visible': {
    placeholders: [],
    template: 'Combine the attempts into one result.',
  },
  // How several answers become one. The answers follow it.
  'session.fusion.instructions': {
    placeholders: [],
    template: `Several agents have answered the same request independently. Their answers follow. Write the one answer that the user should read.

Compare them first: where they agree, where they contradict each other, and what only one of them saw. Where they contradict each other, find out who is right, in the project if need be; the majority may be wrong. Take over what is right and useful, in your own order and words. Don't speak of the attempts, unless an open contradiction matters to the user.`,
  },
  // How several changes to the code become one. The attempts follow it.
  'session.fusion.codeInstructions': {
    placeholders: ['baseCommit', 'attemptCount'],
    template: `{{attemptCount}} agents have worked on the same task independently, each in a worktree of its own that began at commit {{baseCommit}}. Your worktree begins there, too, and has none of their changes. Their answers and changes follow. Build the one result that should be merged.

1. Read what was asked and what each attempt did. Don't trust the summaries: look at the changes themselves, with git where they are not shown in full.
2. Choose the attempt with the soundest approach as the base. Take over from the others what they do better or what the base has forgotten. Mend faults that all of them have.
3. The result has to read as if one person had written it: no doubled helpers, no remains of other approaches.
4. Run the project's tests and checks.

Leave the other worktrees and their branches as they are. At the end say which attempt you built on, what you took from the others and why.`,
  },

  // The request for a handoff to a reviewer, as it shows in the transcript.
  'session.reviewHandoff.visible': {
    placeholders: [],
    template: 'Write a handoff for a reviewer.',
  },
  // What the handoff to a reviewer holds.
  'session.reviewHandoff.instructions': {
    placeholders: [],
    template: `Another agent will review the work of this session. It sees the same files, and of this conversation only what you write now. Change nothing, and answer with the handoff alone:
- what the user asked for, with every condition, in the user's sense and not in that of your solution
- what was changed, by file, and where it can be seen: not committed, or in which commits
- decisions that may surprise, with their reasons
- how it was tested, and what was not
- where you are least sure

Stick to facts. Don't praise the work, and don't tell the reviewer what to conclude.`,
  },
  // The first message to a reviewer who gets a handoff.
  'session.reviewSession.visible': {
    placeholders: ['handoff'],
    template: `Review the work that is described here. Another agent did it in this folder.

{{handoff}}

Read the changes themselves together with the code that uses them; the description may be wrong or leave things out. Change nothing. Check first whether the work does what was asked, completely. Then look for faults, for cases that were forgotten, for tests that would not notice a fault, and for what is more complicated than it needs to be.

List what should be mended, the gravest first, each with file and line, what goes wrong and when. Leave out matters of taste. If nothing has to be mended, say so plainly.`,
  },
  // The first message to a reviewer who gets no handoff.
  'session.reviewSessionWithoutHandoff.visible': {
    placeholders: [],
    template: `Review the latest work in this folder. Another agent did it.

Find out what was changed: what is not committed yet, new files included, else what this branch has over the main branch. Work out what it was meant to achieve. Read the changes together with the code that uses them. Change nothing. Look for faults, for cases that were forgotten, for tests that would not notice a fault, and for what is more complicated than it needs to be.

List what should be mended, the gravest first, each with file and line, what goes wrong and when. Leave out matters of taste. If nothing has to be mended, say so plainly.`,
  },
  // How a review goes to the agent whose work it is about.
  'session.reviewResponseToImplementer.visible': {
    placeholders: ['review_response'],
    template: `Another agent has reviewed your work:

{{review_response}}

Check each point in the files before you act on it: the reviewer may be wrong. Mend what is right, with a test where one was missing, and leave everything else as it is. Then answer point by point, in a sentence each: what you changed and where, or why you did not.`,
  },
  // How the answer to a review goes back to the reviewer.
  'session.implementationResponseToReviewer.visible': {
    placeholders: ['implementation_response'],
    template: `The implementer has answered your review:

{{implementation_response}}

Check in the files whether each of your points is settled; a good reason not to change something settles it, too. Look at the new changes as closely as at the first ones. List only what still has to be mended. If nothing has, say so plainly.`,
  },
} as const
