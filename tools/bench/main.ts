/*
 * Runs the comparisons one after another in the order of the list and prints a line for each
 * result: the ratio of ours to the bare value, both values and the goal. An argument on the
 * command line picks some of them by name.
 */
import { compareAgentCalls, compareGuardedWrite } from './agent-calls.ts'
import { compareChat } from './agent-chat.ts'
import { compareCanvasFrames, compareCanvasTexts, compareOpenCanvases } from './canvas-frames.ts'
import { compareCanvasSaving } from './canvas-saving.ts'
import { compareConversations } from './conversations.ts'
import { compareDeviceGrep, compareDeviceSnapshot, compareDeviceTransfer } from './device.ts'
import { compareDirectorAssistant } from './director-assistant.ts'
import { compareStageCommits, compareStageFrames, compareStageModelMemory } from './director-stage.ts'
import { compareDocumentQuickOpen, compareDocumentTexts, compareDocumentTree } from './documents.ts'
import { compareDownload } from './download.ts'
import { compareFirstPage, compareFirstPageInTamil, compareFirstScript } from './first-page.ts'
import { compareFrameGrab, comparePreview, compareTrim } from './media.ts'
import { comparePictureTools } from './picture-tools.ts'
import { compareClipJoin, compareFilmProbe, compareLateClips } from './media-nodes.ts'
import { compareCanvasMerge, compareFileList, compareInUseTest, compareUpload } from './project-files.ts'
import { compareRemakeMerge } from './remake.ts'
import { compareSceneEngineSize, compareSceneFirstPicture, compareSceneGrowth } from './scene-engine.ts'
import { compareSceneFrame, compareSceneModel, compareScenePoints } from './scene-contents.ts'
import { comparePluginNodes } from './plugin-nodes.ts'
import { compareAssetLibrary, compareLibraryFilm } from './libraries.ts'
import { compareMcpCalls } from './outside-agents.ts'
import { compareServer } from './server.ts'
import { compareProviderList } from './text-providers.ts'
import {
  compareLongTexts,
  compareStoryboardGrowth,
  compareStoryboardImport,
  compareTextKeystroke,
} from './texts.ts'
import { compareUpdateDownload } from './update-download.ts'
import { comparePackedStart, compareWarmStart } from './warm-start.ts'
import type { Comparison } from './comparison.ts'

/**
 * The filter reads the functions' own names, so an entry has to be a named function; an arrow
 * function written into the list would have none to match. A new comparison runs only once it is
 * listed here.
 */
const comparisons: Array<() => Promise<Comparison | Comparison[]>> = [
  compareFileList,
  compareCanvasMerge,
  compareUpload,
  compareDownload,
  compareUpdateDownload,
  compareInUseTest,
  compareServer,
  compareProviderList,
  compareFirstScript,
  compareFirstPage,
  compareFirstPageInTamil,
  compareWarmStart,
  comparePackedStart,
  compareTrim,
  compareFrameGrab,
  comparePreview,
  compareFilmProbe,
  compareClipJoin,
  compareLateClips,
  compareRemakeMerge,
  compareCanvasFrames,
  compareCanvasTexts,
  compareOpenCanvases,
  compareCanvasSaving,
  comparePluginNodes,
  comparePictureTools,
  compareAssetLibrary,
  compareLibraryFilm,
  compareTextKeystroke,
  compareLongTexts,
  compareStoryboardGrowth,
  compareStoryboardImport,
  compareDocumentTree,
  compareDocumentQuickOpen,
  compareDocumentTexts,
  compareAgentCalls,
  compareGuardedWrite,
  compareMcpCalls,
  compareChat,
  compareConversations,
  compareDeviceGrep,
  compareDeviceSnapshot,
  compareDeviceTransfer,
  compareSceneFirstPicture,
  compareSceneGrowth,
  compareSceneEngineSize,
  compareSceneFrame,
  compareScenePoints,
  compareSceneModel,
  compareStageFrames,
  compareStageCommits,
  compareStageModelMemory,
  compareDirectorAssistant,
]

// `npm run bench -- canvas` runs those with that word in their name
const wanted = new RegExp(process.argv[2] ?? '', 'i')

// Without an argument the pattern fits every name. Case doesn't matter, and the word may stand
// anywhere: `first` picks the first script and both first pages, but also
// `compareSceneFirstPicture`.
for (const compare of comparisons.filter(({ name }) => wanted.test(name))) {
  // Some comparisons return one result and some a list, and `flat` makes a list of both. Each is
  // awaited before the next begins, so they don't compete for the machine. One that throws ends
  // the run, and those after it don't start.
  for (const { name, unit, ours, bare, goal } of [await compare()].flat()) {
    // 30 ms against 20 give 1.50. For times and memory less is better, while for rates such as
    // MB/s more is, which is why some goals say "over".
    const ratio = (ours / bare).toFixed(2)
    // The goal is text for the reader. It isn't compared with the ratio, so a missed goal doesn't
    // fail the run.
    console.log(`${name}: ${ratio} (${Math.round(ours)} against ${Math.round(bare)} ${unit}; goal ${goal})`)
  }
}
