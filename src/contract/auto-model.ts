/** Stands for "choose a model for each prompt". */
export const autoModel = { providerID: 'morvalen', modelID: 'auto' } as const

export function isAutoModel(providerID: string | undefined, modelID: string | undefined): boolean {
  return providerID === autoModel.providerID && modelID === autoModel.modelID
}
