/*
 * Words an answer as the events of two streaming protocols, one that opens, fills and closes items
 * and one that sends chunks. `speak` calls `begin` once, then `open`, `delta` for each piece and
 * `close` for each part, and `end` last. Nothing is remembered between these calls: ids are built
 * from the answer's identity and the part's index, so a part keeps its id through all its events.
 */
import type { Part } from './script.ts'

/** Words how an answer travels: the events before, during and after it. */
export type Protocol = {
  /**
   * `speak` takes a missing `begin`, `open` or `close` as no events.
   */
  begin?(): object[]
  open?(part: Part, index: number): object[]
  delta(part: Part, piece: string, index: number): object[]
  close?(part: Part, index: number): object[]
  /**
   * A string is sent as it stands and an object as JSON, which is how `[DONE]` goes out without
   * quotes.
   */
  end(parts: Part[], usage: Usage): (object | string)[]
}

export type Usage = { input: number; output: number; credits: number }
type Identity = { id: string; model: string }

export function responsesProtocol({ id, model }: Identity): Protocol {
  // Builds a part's item for its opening, with the contents empty, and for its closing and the
  // final response, with them complete. Part 0 of answer `abc` is `item_0_abc` in all of them.
  const itemOf = (part: Part, index: number, finished: boolean) => {
    const item = { id: `item_${index}_${id}`, status: finished ? 'completed' : 'in_progress' }
    if (part.type === 'call')
      return {
        ...item,
        type: 'function_call',
        call_id: `call_${index}_${id}`,
        name: part.name,
        arguments: finished ? part.arguments : '',
      }
    if (part.type === 'reasoning')
      return {
        ...item,
        type: 'reasoning',
        summary: finished ? [{ type: 'summary_text', text: part.text }] : [],
      }
    const content = finished ? [{ type: 'output_text', text: part.text, annotations: [] }] : []
    return { ...item, type: 'message', role: 'assistant', content }
  }
  const deltas = { text: 'response.output_text.delta', reasoning: 'response.reasoning_summary_text.delta' }

  return {
    begin: () => [{ type: 'response.created', response: { id, model, status: 'in_progress' } }],
    open: (part, index) => [
      { type: 'response.output_item.added', output_index: index, item: itemOf(part, index, false) },
    ],
    // calls travel whole, in the event that closes them
    delta: (part, delta, index) =>
      part.type === 'call'
        ? []
        : [
            {
              type: deltas[part.type],
              item_id: `item_${index}_${id}`,
              output_index: index,
              content_index: 0,
              delta,
            },
          ],
    // For a call this is the first event with its arguments: the opening one has an empty string
    // and `delta` sends nothing.
    close: (part, index) => [
      { type: 'response.output_item.done', output_index: index, item: itemOf(part, index, true) },
    ],
    // Repeats all parts in full, in their streamed order, so ids and indexes agree with the
    // earlier events.
    end: (parts, { input, output }) => [
      {
        type: 'response.completed',
        response: {
          id,
          model,
          status: 'completed',
          output: parts.map((part, index) => itemOf(part, index, true)),
          usage: { input_tokens: input, output_tokens: output, total_tokens: input + output },
        },
      },
    ],
  }
}

export function completionsProtocol({ id, model }: Identity): Protocol {
  const chunk = (delta: object, finish_reason: string | null = null) => ({
    id,
    model,
    object: 'chat.completion.chunk',
    choices: [{ index: 0, delta, finish_reason }],
  })
  return {
    begin: () => [chunk({ role: 'assistant' })],
    // A call goes out whole here, so its `delta` stays empty. `index` is the part's place in the
    // answer: a call after reasoning has 1, not 0.
    open: (part, index) =>
      part.type === 'call'
        ? [
            chunk({
              tool_calls: [
                {
                  index,
                  id: `call_${index}_${id}`,
                  type: 'function',
                  function: { name: part.name, arguments: part.arguments },
                },
              ],
            }),
          ]
        : [],
    delta: ({ type }, piece) =>
      type === 'call' ? [] : [chunk(type === 'text' ? { content: piece } : { reasoning_content: piece })],
    // The finish reason comes first, then the usage in a chunk without choices, then the end mark.
    // One call among the parts is enough for `tool_calls`.
    end: (parts, { input, output }) => [
      chunk({}, parts.some(part => part.type === 'call') ? 'tool_calls' : 'stop'),
      {
        id,
        model,
        object: 'chat.completion.chunk',
        choices: [],
        usage: { prompt_tokens: input, completion_tokens: output, total_tokens: input + output },
      },
      '[DONE]',
    ],
  }
}
