// Texts for to-dos, plans and the agent's memory.

export const planningPrompts = {
  // A to-do that is handed to the agent, as it shows in the transcript.
  'plan.todo.visible': {
    placeholders: ['todo_text'],
    template: 'Take care of this to-do: {{todo_text}}',
  },
  // How the agent works on a to-do.
  'plan.todo.instructions': {
    placeholders: ['todo_text'],
    template: `The user's list of things to do for this project has this entry:
{{todo_text}}

Such notes are short. Find out in the project what is meant, and ask if it could mean different things. Then do it completely, check that it works, and say in a few sentences what you did and what is still open. Leave other entries of the list alone.`,
  },

  // The request to improve a plan, as it shows in the transcript.
  'plan.improve.visible': {
    placeholders: ['plan_title'],
    template: 'Improve the plan "{{plan_title}}".',
  },
  // How a plan is improved.
  'plan.improve.instructions': {
    placeholders: ['plan_title', 'plan_path'],
    template: `The plan "{{plan_title}}" is to become better before anybody builds it.
Plan file: {{plan_path}}

1. Read the plan, and then the code that it speaks of. Check every assumption that it makes.
2. Look for steps that are missing, wrong, in the wrong order or more work than the goal needs, for cases nobody thought of, and for what is already there.
3. Ask about decisions that only the user can make, before you settle them in the plan.
4. Rewrite the plan file: the goal, what is not part of it, the steps with the files they touch, and how to tell that each is done. Keep what was good.

Change only the plan file, no code. End with a short list of what you changed and why.`,
  },

  // The request to carry out a plan, as it shows in the transcript.
  'plan.implement.visible': {
    placeholders: ['plan_title'],
    template: 'Implement the plan "{{plan_title}}".',
  },
  // How a plan is carried out.
  'plan.implement.instructions': {
    placeholders: ['plan_title', 'plan_path'],
    template: `Carry out the plan "{{plan_title}}".
Plan file: {{plan_path}}

1. Read the whole plan first, then the code that it touches. If the two don't fit together any more, say so before you begin.
2. Do the steps in their order. After each, check that it works, with the project's own tests and checks where there are any.
3. Where the plan is silent, choose what fits the existing code best. Ask only about what would be expensive to change later.
4. Mark the finished steps in the plan file, and note there where you had to go another way.

At the end say what was built, what you checked and what is left.`,
  },

  // The request to tidy up the agent's memory, as it shows in the transcript.
  'memory.tidy.visible': {
    placeholders: [],
    template: 'Tidy up what you remember.',
  },
  // How the agent's memory is tidied up.
  'memory.tidy.instructions': {
    placeholders: ['memory_entries'],
    template: `These are the entries of your memory, those that count everywhere and those of this project:
{{memory_entries}}

Every entry is read before each task, so it has to be worth that.
1. Find entries that repeat or contradict each other, are outdated, hold only for one finished task, or say what the project's files say anyway. Check facts about the project in the project.
2. Show the user a list of what you would merge, shorten, move, correct or remove, each with its reason. Change nothing yet.
3. When the user agrees, make exactly these changes with the memory tool.

Never store passwords, keys or other secrets. If one is among the entries, say so and propose to remove it.`,
  },
} as const
