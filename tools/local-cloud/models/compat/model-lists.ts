/*
 * Turns a host's catalogues of text, image and video models into the lists that one session may
 * see. Both lists drop a model as soon as barrierOf names a reason, and both put the same provider
 * fields on what is left. Media rows also get prices, timing and, for videos, a table of lengths
 * by resolution, and then pass through describeForReader with the reader's locale.
 */
import { describeForReader } from '#cloud-client/text-streams/reader-language'
import { customerModelName } from '#contracts/models/model-display'
import { OFFICIAL_PROVIDER_ID, type PublicTextModel } from '#contracts/models/text-models'
import {
  type AiHost,
  type AiSession,
  barrierOf,
  type CatalogueImage,
  type CatalogueVideo,
} from './host-services.ts'

const OWN = { providerId: OFFICIAL_PROVIDER_ID, providerLabel: 'Quorvex' }

/** The app's own text models that an account may see. */
export function ownTextModels<Session extends AiSession>(
  { management, cloudServices }: AiHost<Session>,
  session: Session,
): PublicTextModel[] {
  return cloudServices
    .publicTextCatalog()
    .filter(({ id }) => !barrierOf(management, session, id))
    .map(({ id, protocol = 'openai-completions', contextWindow, maxOutputTokens }) => ({
      ...OWN,
      modelId: id,
      label: customerModelName(id),
      protocol,
      contextWindow,
      maxOutputTokens,
      configured: cloudServices.textChannelReady(id),
    }))
}

/** Its models for pictures, then those for videos. */
export function ownMediaModels<Session extends AiSession>(
  { management, cloudServices }: AiHost<Session>,
  session: Session,
  locale: string,
) {
  const timingOf = cloudServices.generationTimingResolver?.()
  // A row with none of the three flags is hidden; a stale or incomplete one stays listed even when
  // it isn't configured.
  const isShown = ({ modelId, configured, upstreamStale, upstreamIncomplete }: CatalogueImage) =>
    (configured || upstreamStale || upstreamIncomplete) && !barrierOf(management, session, modelId)

  function image({ configured: _, ...model }: CatalogueImage) {
    // Only the two credit fields follow the present pricing, where the host can supply it; the
    // rest still comes from the catalogue row.
    const priced = cloudServices.activeModelForSettings?.(model.modelId) ?? model
    // The row spreads over the fallbacks above it, so its own imageRatios replaces the ratios
    // gathered from its sizes. The fields below the spread win over the row.
    return {
      ...{ sizeRule: null, resolutionSizes: {}, transparentInput: null, regionEdit: null },
      imageRatios: [...new Set(model.sizes.flatMap(({ ratio }) => ratio ?? []))],
      ...model,
      type: 'image',
      imageSizes: model.sizes.map(({ value }) => value),
      creditsPerImage: cloudServices.imageCreditsPerImage(priced),
      creditsPerImageBySize: cloudServices.imageCreditsBySize(priced),
      typicalTiming: timingOf?.(model.modelId, 'image'),
    }
  }

  function video({ configured: _, maxDurationByResolution, ...model }: CatalogueVideo) {
    const policy = management.costPolicy(model.modelId) ?? {}
    return {
      ...{ audio: false, keyframes: 0 },
      referenceLimits: { image: model.maxReferences ?? 1, video: 0, audio: 0, frames: 0 },
      ...model,
      type: 'video',
      durationResolutionMap: durationResolutionMap({ ...model, maxDurationByResolution }),
      creditsPerSecond: policy.creditsPerSecond ?? { default: 0.5 },
      minimumCredits: policy.minimumCredits ?? 1,
      billingMode: policy.billingMode ?? 'parameter_estimate',
      pricingNotice: policy.pricingNotice ?? '',
      inputPricing: policy.inputPricing ?? null,
      typicalTiming: timingOf?.(model.modelId, 'video', model.durations),
    }
  }

  return [
    ...cloudServices.publicModelCatalog().filter(isShown).map(image),
    ...cloudServices.publicVideoCatalog().filter(isShown).map(video),
  ].map(model => describeForReader({ ...OWN, maxCount: 1, referenceInputs: {}, ...model }, locale))
}

/** Which lengths go with which resolutions. A negative length means that the model chooses. */
export function durationResolutionMap({
  sizes,
  unpricedSizes = [],
  durations,
  maxDurationByResolution: limits = {},
}: CatalogueVideo) {
  const resolutions = [...new Set([...sizes.map(({ value }) => value), ...unpricedSizes])]
  // With no limit for a listed resolution, a single entry covers them all.
  if (!resolutions.some(resolution => limits[resolution]))
    return [{ duration: durations, resolution: resolutions }]
  // Durations [-1, 5, 10] with a limit of 5 on 1080p give 1080p [-1, 5], while 720p keeps all
  // three, since a missing limit counts as Infinity. The -1 passes because it is below the limit.
  return resolutions.map(resolution => ({
    duration: durations.filter(seconds => seconds <= (limits[resolution] ?? Infinity)),
    resolution: [resolution],
  }))
}
