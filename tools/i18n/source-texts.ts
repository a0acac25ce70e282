import { parse as parseComponent } from 'vue/compiler-sfc'
import ts from 'typescript'
import { messageKey } from '#contracts/i18n/message'
import { canonicalCustomerKey } from '#contracts/i18n/wording'

/** A text of the app, as its catalogs know it. `shell` marks a text that is asked of the shell table. */
type SourceText = { key: string; line: number; shell?: true }
type Fault = { line: number; problem: string }
export type Findings = { texts: SourceText[]; faults: Fault[] }

const CHINESE = /[\u3400-\u9fff]/
const IGNORED = /^(?:\/\/|<!--) i18n-ignore-file/

/** Finds every Chinese text in a source file, and every one that can't be translated where it stands. */
export function findTexts(file: string, source: string): Findings {
  const found: Findings = { texts: [], faults: [] }
  if (!/[^\0-\x7f]/.test(source) || IGNORED.test(source)) return found
  if (file.endsWith('.vue')) readComponent(source, found)
  else readScript(source, 1, found)
  return found
}

function readComponent(source: string, found: Findings) {
  const { descriptor } = parseComponent(source)
  for (const script of [descriptor.script, descriptor.scriptSetup]) {
    if (script) readScript(script.content, script.loc.start.line, found)
  }
  if (descriptor.template?.ast) readTemplate(descriptor.template.ast as unknown as TemplateNode, found)
}

/** The few fields we read of a parsed template; its kinds are numbers there too. */
type TemplateNode = {
  type: number
  loc: { start: { line: number } }
  content?: string | TemplateNode
  value?: TemplateNode
  exp?: TemplateNode
  props?: TemplateNode[]
  children?: TemplateNode[]
}
const TEXT = 2
const INTERPOLATION = 5
const ATTRIBUTE = 6
const DIRECTIVE = 7

function readTemplate(node: TemplateNode, found: Findings) {
  const { line } = node.loc.start
  if (node.type === TEXT && CHINESE.test(String(node.content))) {
    found.faults.push({ line, problem: "Chinese as markup: write {{ translateUi('…') }}" })
  }
  if (node.type === ATTRIBUTE && CHINESE.test(String(node.value?.content))) {
    found.faults.push({ line, problem: 'Chinese in a plain attribute: write :name="translateUi(\'…\')"' })
  }
  if (node.type === DIRECTIVE && node.exp) readScript(`(${String(node.exp.content)})`, line, found)
  if (node.type === INTERPOLATION) {
    const expression = String((node.content as TemplateNode).content)
    readScript(`(${expression})`, line, found, true)
  }
  for (const child of [...(node.props ?? []), ...(node.children ?? [])]) readTemplate(child, found)
}

/** What takes part of a text, or a text for the log or for models, shows nobody a message. */
const SILENT_CALLS =
  /^console\.|^log$|^forModels$|\.(?:startsWith|endsWith|includes|indexOf|split|match|replace|replaceAll|localeCompare)$|^RegExp$/
const TAGS = ['msg', 't', 'translateFormat']
const TRANSLATORS = ['translateUi', 'translate', 'translateMessage', ...TAGS]

/** With `shown`, the value of the code is shown as it is, so that a bare text would stay Chinese. */
function readScript(code: string, firstLine: number, found: Findings, shown = false) {
  const file = ts.createSourceFile('code.ts', code, ts.ScriptTarget.Latest, true, ts.ScriptKind.TS)
  const lineOf = (node: ts.Node) => firstLine + file.getLineAndCharacterOfPosition(node.getStart()).line
  const fault = (node: ts.Node, problem: string) => found.faults.push({ line: lineOf(node), problem })

  const visit = (node: ts.Node, translated: boolean): void => {
    if (ts.isLiteralTypeNode(node) || ts.isImportDeclaration(node)) return
    if (ts.isTemplateExpression(node)) {
      const pieces = [node.head.text, ...node.templateSpans.map(span => span.literal.text)]
      const tag = ts.isTaggedTemplateExpression(node.parent) ? node.parent.tag.getText() : ''
      if (TAGS.includes(tag)) {
        found.texts.push({ key: canonicalCustomerKey(messageKey(pieces)), line: lineOf(node) })
      } else if (pieces.some(piece => CHINESE.test(piece))) {
        fault(node, 'Chinese in a bare template: write msg`…`')
      }
    } else if (ts.isStringLiteralLike(node) || isChineseName(node)) {
      const { text } = node as ts.StringLiteralLike | ts.Identifier
      const call = ts.isCallExpression(node.parent) ? node.parent.expression.getText() : ''
      if (!CHINESE.test(text) && !(TRANSLATORS.includes(call) && /[^\0-\x7f]/.test(text))) return
      if (isJoined(node)) return void fault(node, 'Chinese joined with +: write msg`…`')
      if (shown && !translated) return void fault(node, "Chinese shown as it is: write translateUi('…')")
      found.texts.push({
        key: canonicalCustomerKey(text),
        line: lineOf(node),
        ...(call === 't' && { shell: true }),
      })
      return
    }
    if (ts.isCallExpression(node) || ts.isNewExpression(node)) {
      visit(node.expression, translated)
      if (SILENT_CALLS.test(node.expression.getText())) return
      for (const argument of node.arguments ?? []) visit(argument, true)
      return
    }
    ts.forEachChild(node, child => visit(child, translated || ts.isTaggedTemplateExpression(node)))
  }
  visit(file, false)
}

/** Tables may be keyed by texts, and those need no quotation marks. */
const isChineseName = (node: ts.Node) =>
  ts.isIdentifier(node) && ts.isPropertyAssignment(node.parent) && node.parent.name === node

function isJoined(node: ts.Node) {
  const { parent } = node
  return (
    ts.isBinaryExpression(parent) &&
    [ts.SyntaxKind.PlusToken, ts.SyntaxKind.PlusEqualsToken].includes(parent.operatorToken.kind)
  )
}
