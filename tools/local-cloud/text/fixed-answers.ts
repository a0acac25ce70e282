// i18n-ignore-file
import type { Turn } from './conversation.ts'

/**
 * `scriptAnswer` returns this before it looks for commands, so scripts quoted in the conversation
 * to be summed up are not run.
 */
export const SUMMARY = 'A sample summary: the user and the assistant have talked, and nothing is left to do.'

/**
 * Both languages need the same members, because `sampleAnswer` picks one and reads it without
 * checks.
 */
const SAMPLES = {
  chinese: {
    about:
      '我是本地云的示例模型：只执行以 `!` 开头的命令，不理解语言。真正的模型可以在 **设置 → 文本模型** 里添加。',
    pictures: (count: number) => `这条消息里，我收到了 ${count} 张图片。`,
    lines: '复制下面任意一行发给我，可以看到读取画布、向你提问和一段长回答：',
    question: { title: '选择风格', question: '想要哪种风格？', options: ['写实', '水彩'] },
  },
  english: {
    about:
      "I'm the local cloud's sample model: I follow commands that begin with `!`, and understand no words. You can add a real model under **Settings → Text models**.",
    pictures: (count: number) =>
      `I received ${count} ${count === 1 ? 'picture' : 'pictures'} with this message.`,
    lines: 'Send me one of these lines to see me read the canvas, ask you a question, or give a long answer:',
    question: {
      title: 'Choose a style',
      question: 'Which style would you like?',
      options: ['Photo', 'Watercolor'],
    },
  },
}

/** For somebody who talks to the agent in ordinary words. */
export function sampleAnswer({ text, pictures = 0 }: Turn) {
  // the app describes attachments and mentions in Chinese, after the user's own words
  const [words = ''] = text.split(/【(?:附件|引用)：/)
  // Only the words before the first note decide the language: `hello【附件：…】` is judged by `hello`
  // and gets English.
  const sample = /\p{Script=Han}/u.test(words) ? SAMPLES.chinese : SAMPLES.english
  // The question is written as JSON so that the line works as a call when it is sent back.
  const commands = ['!call getCanvas {}', `!call askUser ${JSON.stringify(sample.question)}`, '!long 300']
  return [
    sample.about,
    sample.pictures(pictures),
    sample.lines,
    ...commands.map(line => `\`\`\`\n${line}\n\`\`\``),
  ].join('\n\n')
}
