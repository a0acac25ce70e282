import type { WindowOptions } from '#shell/shell'
import { openChannel } from './channel.ts'
import type { ChannelSetup } from './channel.ts'
import { claimEvent } from './claim-event.ts'
import { guardLeaving } from './guard-leaving.ts'
import { holdShortcuts } from './hold-shortcuts.ts'
import { installMenu } from './menu.ts'
import { reportChanges } from './report-changes.ts'

/** The source of what runs in every document of a window before the document's own code. */
export const firstScript = (setup: ChannelSetup, bridge: WindowOptions['bridge']) => `(() => {
  const channel = (${openChannel})(${JSON.stringify(setup)})
  const claim = ${claimEvent};
  (${holdShortcuts})(channel, claim);
  (${guardLeaving})(channel, claim);
  if (window !== window.top) return;
  (${installMenu})(channel, claim);
  (${reportChanges})(channel);
  (${bridge ?? (() => {})})(channel.transport);
})()`
