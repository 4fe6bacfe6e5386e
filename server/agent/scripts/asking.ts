/*
 * Two ways to put questions to the user in the middle of an answer. One goes through the question
 * tool and gets its result as text, like any tool call; the other shows a form through the turn
 * and gets an object, or null if it is dismissed. Both scripts wait for the user and carry on
 * without an answer if none comes.
 */
import type { FormRequest } from '../kernel'
import type { Script } from './script'

/**
 * The answer is keyed by `key`, so keys must differ. `kinds` depends on `seeds` being true through
 * its `when`, which names the other field by its key.
 */
const everyField: FormRequest = {
  title: 'A form with every kind of field',
  fields: [
    { key: 'name', type: 'string', title: 'Name of the bakery', required: true, placeholder: 'Corner Bakery' },
    { key: 'mail', type: 'string', format: 'email', title: 'Where to send the list', description: 'Leave it empty to send nothing.' },
    {
      key: 'flour',
      type: 'string',
      title: 'Which flour?',
      required: true,
      custom: true,
      default: 'wheat',
      options: [
        { value: 'wheat', label: 'Wheat (Recommended)', description: 'Rises well' },
        { value: 'rye', label: 'Rye', description: 'Keeps for longer' },
      ],
    },
    { key: 'hours', type: 'integer', title: 'Hours to rest', minimum: 1, maximum: 48, default: 12 },
    { key: 'salt', type: 'number', title: 'Salt in percent', minimum: 0, maximum: 5, default: 1.8 },
    { key: 'seeds', type: 'boolean', title: 'With seeds', default: true },
    {
      key: 'kinds',
      type: 'multiselect',
      title: 'Which seeds?',
      custom: true,
      when: [{ key: 'seeds', op: 'eq', value: true }],
      options: [
        { value: 'sesame', label: 'Sesame' },
        { value: 'poppy', label: 'Poppy' },
        { value: 'pumpkin', label: 'Pumpkin' },
      ],
    },
    { key: 'source', type: 'string', title: 'Where this form comes from', default: 'demonstration', hidden: true },
    { key: 'manual', type: 'external', title: 'About sourdough', url: 'https://example.com/sourdough' },
  ],
}

export const askingScripts: Script[] = [
  {
    name: 'question',
    title: 'Asks two questions before it goes on',
    async play(turn) {
      await turn.think('Two things are not clear from the request. Asking is quicker than guessing wrong.')
      const result = await turn.call('question', {
        questions: [
          {
            header: 'Units',
            question: 'Which units should recipes use?',
            custom: false,
            options: [
              { label: 'Metric', description: 'Grams and litres' },
              { label: 'Cups', description: 'Cups and spoons' },
            ],
          },
          {
            header: 'Sections',
            question: 'What should a recipe show?',
            multiple: true,
            options: [{ label: 'Times' }, { label: 'Nutrition' }, { label: 'Notes' }],
          },
        ],
      })
      // A failed call is an ordinary ending here, so the tool's message is not repeated.
      if (!result.ok) return turn.say('No answer, then. I leave it as it is.')
      // Turns each line such as `"Which units should recipes use?"="Metric"` into the list entry
      // `- Which units should recipes use? Metric`. The question ends at the first `"="`, the
      // answer at the last quote of the line. Lines of another shape stay as they are.
      await turn.say(`Thank you. I noted:\n\n${result.text.replace(/^"(.*?)"="(.*)"$/gm, '- $1 $2')}`)
    },
  },
  {
    name: 'form',
    title: 'Shows a form with every kind of field',
    async play(turn) {
      await turn.say('This form has one field of every kind.')
      // The words before it belong to a step that `ask` ends before it shows the form, so what is
      // said afterwards begins a new one.
      const answer = await turn.ask(everyField)
      if (!answer) return turn.say('The form was dismissed. Nothing depends on it.')
      await turn.say(`This is what arrived:\n\n\`\`\`json\n${JSON.stringify(answer, null, 2)}\n\`\`\``)
    },
  },
]
