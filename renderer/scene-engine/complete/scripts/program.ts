/**
 * The tree of a parsed script, made of plain records that are told apart by their `type`.
 * Expressions nest in statements, and the bodies of loops and conditions are always blocks. The
 * parser builds these nodes except `Run` and `AwaitRun`, which the line splitter adds at the top
 * level with the command still as text.
 */
export type Program = { type: 'Program'; body: Statement[] }

export type Block = { type: 'BlockStatement'; body: Statement[] }
/**
 * `objType` holds the word written in place of `var`, and is null for `var` itself.
 */
type Declaration = { type: 'VarDeclaration'; name: string; init: Expression; objType: string | null }
type Evaluation = { type: 'ExpressionStatement'; expression: Expression }

export type Statement =
  | Block
  | Declaration
  | Evaluation
  | { type: 'AwaitWait'; ms: Expression }
  | { type: 'IfStatement'; test: Expression; consequent: Block; alternate: Block | null }
  | { type: 'WhileStatement'; test: Expression; body: Block }
  | { type: 'RepeatStatement'; count: Expression; body: Block }
  | {
      /**
       * Null marks a part left empty between the semicolons.
       */
      type: 'ForStatement'
      init: Declaration | Evaluation | null
      test: Expression | null
      update: Expression | null
      body: Block
    }
  | { type: 'BreakStatement' }
  | { type: 'ContinueStatement' }
  | { type: 'Run' | 'AwaitRun'; commandText: string }

type Identifier = { type: 'Identifier'; name: string }
export type Member = { type: 'MemberExpression'; object: Expression; property: string }

export type Expression =
  | Identifier
  | Member
  | { type: 'AssignmentExpression'; left: Identifier | Member; right: Expression }
  | { type: 'BinaryExpression'; operator: string; left: Expression; right: Expression }
  | { type: 'UnaryExpression'; operator: string; argument: Expression }
  | { type: 'CallExpression'; callee: Expression; args: Expression[] }
  | { type: 'Literal'; value: number | string | boolean }
  /** An object by its id or name: `ref("door")`. */
  | { type: 'ResolveExpression'; token: Expression }
