import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import YAML from 'yaml'
import { failure } from '#contracts/errors'
import {
  MCP_CANVAS_ID as name,
  MCP_CANVAS_LABEL as label,
  mcpClientApps,
  type packageClientIds,
} from '#contracts/mcp/agent-apps'
import { type McpConnection, serverEntry } from '#contracts/mcp/server-entry'
import { validateMcpConnection } from './connection-rules.ts'

export type PackageContent = {
  connection: McpConnection
  guide: string
  icon: Buffer
  documentation: string
  schemaOrigin: string
}

type PackageFiles = Record<string, string | Buffer>

const manifest = { name, version: '1.0.2', description: `View and edit the active ${label} from your Agent.` }
const folder = `plugins/${name}`
const ICON = './assets/icon.png'

const json = (value: unknown) => `${JSON.stringify(value, null, 2)}\n`

function servers(connection: McpConnection, type: string) {
  return { mcpServers: { [name]: serverEntry(mcpClientApps['claude-code'], connection, { type }) } }
}

const iconAndSkill = ({ icon, guide }: PackageContent) => ({
  [`${folder}/assets/icon.png`]: icon,
  [`${folder}/skills/${name}/SKILL.md`]: `---\nname: ${name}\ndescription: Use ${label} to work with the active canvas and check generation prices.\n---\n\n${guide}`,
})

const packages: Record<(typeof packageClientIds)[number], (content: PackageContent) => PackageFiles> = {
  codex: content => ({
    '.agents/plugins/marketplace.json': json({
      name,
      interface: { displayName: label },
      plugins: [{ name, source: { source: 'local', path: `./${folder}` } }],
    }),
    [`${folder}/plugin.json`]: json({
      $schema: `${content.schemaOrigin}/schemas/1.0.0/plugin.schema.json`,
      ...manifest,
      extensions: {
        'com.openai': {
          interface: {
            displayName: label,
            websiteURL: content.documentation,
            logo: ICON,
            composerIcon: ICON,
          },
        },
      },
    }),
    [`${folder}/mcp.json`]: json({
      $schema: `${content.schemaOrigin}/schemas/1.0.0/mcp.schema.json`,
      ...servers(content.connection, 'streamable-http'),
    }),
    ...iconAndSkill(content),
  }),
  'claude-code': content => ({
    '.claude-plugin/marketplace.json': json({
      name,
      owner: { name: label },
      plugins: [{ name, description: manifest.description, source: `./${folder}` }],
    }),
    [`${folder}/.claude-plugin/plugin.json`]: json({
      ...manifest,
      displayName: label,
      icon: ICON,
      documentationUrl: content.documentation,
    }),
    [`${folder}/.mcp.json`]: json(servers(content.connection, 'http')),
    ...iconAndSkill(content),
  }),
  'deepseek-harness': ({ icon, connection }) => ({
    'icon.png': icon,
    'package.json': json({ ...manifest, private: true, dsh: { bundle: { patch: './cordis.patch.yml' } } }),
    'cordis.patch.yml': YAML.stringify([
      { insert: [serverEntry(mcpClientApps['deepseek-harness'], connection)] },
    ]),
  }),
}

/** Writes a plug-in that the user can install in an agent, and answers its folder. It holds the token. */
export function prepareCanvasPlugin(dataDirectory: string, client: string, content: PackageContent) {
  validateMcpConnection(content.connection)
  if (!Object.hasOwn(packages, client)) throw failure('这个 Agent 使用一键写入连接配置。')
  const files = { ...packages[client as keyof typeof packages](content), 'README.md': content.guide }
  const root = join(dataDirectory, 'canvas-plugins', client)
  mkdirSync(root, { recursive: true, mode: 0o700 })
  const staging = mkdtempSync(join(root, '.update-'))
  try {
    for (const [path, bytes] of Object.entries(files)) {
      mkdirSync(dirname(join(root, path)), { recursive: true, mode: 0o700 })
      writeFileSync(join(staging, 'next'), bytes, { mode: 0o600, flag: 'wx' })
      renameSync(join(staging, 'next'), join(root, path))
    }
  } finally {
    rmSync(staging, { recursive: true, force: true })
  }
  return root
}
