/*
 * Swaps outdated error texts for their present wording, using the table LEGACY_COPY.
 * normalizeUserErrorCopy first looks a text up as it stands, then in the copy kept by
 * registerChannelVocabulary. After that it goes through the table's keys, which also finds texts
 * with numbers filled in and, given a lookUp, translated ones. A text that nothing recognises
 * comes back unchanged, so any error text can be passed through.
 */
import { fillPlaces } from '#contracts/i18n/message'
import { numericMessageValues } from '#contracts/i18n/templates'
import { canonicalCustomerKey } from '#contracts/i18n/wording'
import { channelReplacement } from './internal-details.ts'

/**
 * Today's wording of an error text that an earlier release or the cloud service wrote. With a `lookUp` into a
 * language's catalog, such a text is also recognised in its translation.
 */
export function normalizeUserErrorCopy(text: string, lookUp?: (key: string) => string): string {
  // hasOwn keeps a text such as 'constructor' from finding an inherited property. The table
  // outranks a channel's replacement for the same text.
  const exact = Object.hasOwn(LEGACY_COPY, text) ? LEGACY_COPY[text] : channelReplacement(text)
  return exact ?? recognise(text, key => key) ?? (lookUp && recognise(text, lookUp)) ?? text
}

/**
 * Compares the text with each key as lookUp words it; with the identity function that is the
 * Chinese key itself. The first match wins, and undefined lets the caller's ?? go on to the next
 * attempt.
 */
function recognise(text: string, lookUp: (key: string) => string) {
  for (const { key, current } of LEGACY_MESSAGES) {
    const known = lookUp(key)
    if (known === text) return current
    // For '本次已扣 12.5 积分；如需核对请联系Quorvex团队。' the 12.5 is taken out of the old text and put into
    // '本次已扣 {0} 积分。'.
    const values = numericMessageValues(known, text)
    if (values) return fillPlaces(current, values)
  }
  return undefined
}

/**
 * Must be defined before LEGACY_MESSAGES, which is built from it on loading. RULES in
 * user-facing-error.ts reads the new wordings again: '原图暂存期已结束' is matched there by its opening,
 * and '生成未完成，预扣积分已退还。' becomes the hint to see the task record. Changing such a value can
 * therefore change which rule applies.
 */
const LEGACY_COPY: Readonly<Record<string, string>> = {
  '云端返回了无法识别的响应，请稍后重试': '返回内容无法识别，请稍后查看操作结果。',
  当前模型不能使用人物白名单或云端素材: '当前模型不支持所选素材，请更换素材或模型。',
  当前模型不支持此人物白名单或云端素材: '当前模型不支持所选素材，请更换素材或模型。',
  人物白名单或云端素材请放在全能参考模式中: '当前生成模式不支持所选素材，请切换模式。',
  '旧云端项目文件已停用，请使用桌面版中保存的文件': '项目文件已停用，请使用桌面应用中保存的文件。',
  '云端素材库中找不到这个素材，请重新选择': '素材库中找不到所选素材，请重新选择。',
  '密码已在云端修改成功，但新登录状态未能保存到本机。下次打开请使用新密码登录，并检查本机可用空间和凭据保护。':
    '密码已修改成功，请使用新密码重新登录。',
  '服务端无法读取参考素材，请确认文件完整且可以播放': '参考素材无法读取，请确认文件完整且可以播放',
  '当前上游暂未开放这个图片模型，请刷新模型列表后重试': '当前模型暂时不可用，请稍后再试或选择其他模型',
  '当前上游暂未开放这个视频模型，请刷新模型列表后重试': '当前模型暂时不可用，请稍后再试或选择其他模型',
  '当前上游模型能力尚未确认，请刷新模型列表后重试': '当前模型暂时不可用，请稍后再试或选择其他模型',
  '当前上游模型能力尚未确认，请稍后重试': '当前模型暂时不可用，请稍后再试或选择其他模型',
  '模型渠道刚刚发生变化，请重新提交': '模型配置刚刚发生变化，请重新提交',
  '该分辨率上游已开放，但积分价格待确认': '模型参数暂不可用',
  '该清晰度上游已开放，但积分价格待确认': '模型参数暂不可用',
  '服务器临时文件已清理，请打开本机保存的结果': '临时文件已过期，请打开已保存的结果',
  服务器临时文件已清理: '临时文件已过期，请打开已保存的结果',
  '服务器暂存已过期；如已保存，请在原电脑查看': '临时文件已过期；如已保存，请在原电脑查看',
  '服务器未返回文件，请检查下载地址': '文件下载失败，请检查下载地址',
  '下载服务器暂时异常，请稍后重试': '下载服务暂时异常，请稍后重试',
  '文件已在其他页面更新，请刷新后再编辑；当前改动未覆盖服务器数据':
    '文件已在其他页面更新，请刷新后再编辑；当前改动未覆盖在线数据',
  '画布保存已升级，请先保留本页内容再刷新页面；服务器内容未被覆盖':
    '画布保存已升级，请先保留本页内容再刷新页面；在线内容未被覆盖',
  这个模型暂未配置可用渠道: '这个模型暂未配置可用方案',
  上游没有返回受支持的图片格式: '图片读取失败',
  视频上游返回了不匹配的成片地址: '生成未完成，请查看任务记录。',
  上游没有返回可展示的图片: '正在确认生成结果，请稍后查看状态，不要重复提交',
  上游没有返回可保存的图片: '正在确认生成结果，请稍后查看状态，不要重复提交',
  上游没有返回可展示的视频: '正在确认生成结果，请稍后查看状态，不要重复提交',
  '上游图片回执格式不完整，请先核对原任务': '正在确认生成结果，请稍后查看状态，不要重复提交',
  '当前操作未能完成，请稍后重试或联系Quorvex团队': '操作失败，请重试',
  '当前操作不可用，请检查账号权限或联系Quorvex团队': '当前账号或会话无权执行这次操作。',
  '当前服务暂时不可用，请联系Quorvex团队': '模型调用暂不可用，请稍后再试',
  '当前请求未能完成，请调整后重试或联系Quorvex团队': '操作失败，请重试',
  '原图未能保存，请保留原任务并联系Quorvex团队核对，不要重复生成': '原图回执缺失，请保留原任务等待核对',
  '原图暂存期已结束，请联系Quorvex团队核对原任务，避免重复生成': '原图暂存期已结束',
  '原图暂存回执缺失，请保留原任务并联系Quorvex团队核对，避免重复生成': '原图回执缺失，请保留原任务等待核对',
  '本次生成未完成，预扣积分已退还。请调整后重试或联系Quorvex团队': '生成未完成，预扣积分已退还。',
  '本次生成未完成，请联系Quorvex团队核对结果': '生成未完成，请查看任务记录。',
  '保留任务编号并联系Quorvex团队排查；已有任务先查看状态，避免重复提交。':
    '稍后查看同一任务的状态，不要重新生成，以免重复扣费。',
  '保留原任务编号并联系Quorvex团队核对结果和费用，不要重新生成。':
    '保留原任务，核对结果和费用，不要重新生成。',
  '保留任务编号并联系Quorvex团队修复适配；本次尚未发送，不要反复提交。':
    '本次生成尚未发送，按提示检查平台页面、账号或参数后再试。',
  '稍后再试或联系Quorvex团队检查模型服务。': '当前模型暂时不可用，请稍后再试或选择其他模型',
  '检查登录账号和模型权限，仍不可用时联系Quorvex团队。': '请检查当前账号和模型权限。',
  '积分不足，请联系Quorvex团队': '积分不足，请先充值后生成',
  '模型服务地址已变化，请联系Quorvex团队': '模型调用暂不可用，请稍后再试',
  '生成服务地址发生变化，请联系Quorvex团队核对原任务，避免重复提交':
    '正在确认生成结果，请稍后查看状态，不要重复提交',
  '搜索服务暂不可用，请联系Quorvex团队检查服务配置': '搜索暂不可用，请稍后重试。',
  'Grok 视频通道暂无可用账号，请稍后重试或联系Quorvex团队': '当前模型暂时不可用，请稍后再试或选择其他模型',
  '本次已扣 {0} 积分；如需核对请联系Quorvex团队。': '本次已扣 {0} 积分。',
}

/** The old texts by the keys under which catalogs have them. */
const LEGACY_MESSAGES = Object.entries(LEGACY_COPY).map(([text, current]) => ({
  key: canonicalCustomerKey(text),
  current,
}))
