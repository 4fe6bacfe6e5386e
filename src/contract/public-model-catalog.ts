/** Where the public catalogue of language models is published. */
export const publicModelCatalog = 'https://models.dev/api.json'
