import { PROVIDER_ID_FORM } from '#contracts/models/provider-rules'
import {
  OFFICIAL_PROVIDER_ID,
  type ProviderModel,
  type PublicTextProvider,
  type TextProvider,
} from '#contracts/models/text-models'
import { presetCategory, type TextProviderPreset } from '#renderer/settings/models/presets/preset'

/** A provider while it is edited. Its key is the one that was typed here, or that of the chosen account. */
export type ProviderForm = TextProvider & { websiteUrl: string; notes: string }

/** What a form is checked against. */
export type FormContext = { editing: boolean; hasKey: boolean; existingIds: string[] }

/** A model in the form: a label that only repeats the id is none. */
export const modelEntry = (model: ProviderModel): ProviderModel => ({
  ...model,
  label: model.label === model.id ? '' : model.label,
  reasoning: Boolean(model.reasoning),
})

export const newModelEntry = (model: ProviderModel) =>
  modelEntry({ ...model, input: model.input ?? ['text'] })

export function formOfProvider({ hasKey: _, ...provider }: PublicTextProvider): ProviderForm {
  return { websiteUrl: '', notes: '', ...provider, apiKey: '', models: provider.models.map(modelEntry) }
}

export function formOfPreset(preset: TextProviderPreset, label: string, existingIds: string[]): ProviderForm {
  const { id, oauthProvider, apiUrl, protocol, websiteUrl = '', models } = preset
  return {
    presetId: id,
    oauthProvider,
    id: uniqueId(id, existingIds),
    label,
    apiUrl,
    protocol,
    websiteUrl,
    notes: '',
    category: presetCategory(preset),
    apiKey: '',
    models: models.map(newModelEntry),
  }
}

export function idOfName(name: string, existingIds: string[]) {
  const slug = name
    .toLowerCase()
    .replace(/[^a-z0-9._-]+/g, '-')
    .replace(/^[^a-z0-9]+|-+$/g, '')
    .slice(0, 32)
  return uniqueId(slug || 'provider', existingIds)
}

function uniqueId(wanted: string, existingIds: string[]) {
  let id = wanted
  for (let number = 2; existingIds.includes(id); number++) id = `${wanted}-${number}`
  return id
}

/** Brings the entries up to what the service says. Only an account's list is whole: others leave models out. */
export function mergeFetchedModels({ models, oauthProvider }: ProviderForm, fetched: ProviderModel[]) {
  return models.map(entry => {
    const listed = fetched.find(({ id }) => id === entry.id)
    if (!listed) return { ...entry, available: !oauthProvider }
    return {
      ...entry,
      ...listed,
      label: entry.label,
      available: true,
      reasoning: listed.reasoning ?? entry.reasoning,
    }
  })
}

/** The first thing that keeps the form from being saved. */
export function formProblem(form: ProviderForm, { editing, hasKey, existingIds }: FormContext) {
  const lacksKey = !hasKey && !form.apiKey.trim() && form.category !== 'local'
  const checks: [failed: boolean, warning: string][] = [
    [!form.label.trim(), '请填写名称'],
    [
      !PROVIDER_ID_FORM.test(form.id) || form.id === OFFICIAL_PROVIDER_ID,
      '配置 ID 只能用字母、数字、点、下划线和短横线',
    ],
    [!editing && existingIds.includes(form.id), '这个配置 ID 已被占用，换一个'],
    [!form.apiUrl.trim(), '请填写 API 地址，或先登录账号'],
    [lacksKey, form.oauthProvider ? '请先登录账号' : '请填写 API Key'],
    [!form.models.length, '至少添加一个模型'],
  ]
  return checks.find(([failed]) => failed)?.[1]
}

/** The form as the server takes it. Without a key, the stored one stays. */
export function providerOfForm(form: ProviderForm, hasKey: boolean): Partial<TextProvider> {
  // model clients want a key also where the service asks for none
  const standIn = !hasKey && form.category === 'local' ? 'local' : undefined
  return {
    ...form,
    label: form.label.trim(),
    apiUrl: form.apiUrl.trim(),
    websiteUrl: form.websiteUrl.trim() || undefined,
    notes: form.notes.trim() || undefined,
    apiKey: form.apiKey.trim() || standIn,
    models: form.models.map(model => ({
      ...model,
      label: model.label.trim() || model.id,
      contextWindow: model.contextWindow || undefined,
      maxOutputTokens: model.maxOutputTokens || undefined,
    })),
  }
}
