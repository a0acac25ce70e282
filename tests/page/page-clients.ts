/** What the tests beside it lend to the window. */
export * from '#renderer/files'
export * from '#renderer/generation/generation-client'
export * from '#renderer/media'
export * from '#renderer/requests'
export * from '#renderer/scope'
