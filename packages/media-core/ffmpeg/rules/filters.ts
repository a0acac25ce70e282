import { type GraphFilter, readFilterGraph } from './filter-graph.ts'
import { hasMediaExtension, isPlainPath } from './formats.ts'
import { words } from './words.ts'

/**
 * Filters that only compute. Not among them are those that load program libraries, shaders or neural networks
 * (`frei0r`, `ladspa`, `lv2`), listen on a port (`zmq`), or set up other filters anew while they run (`sendcmd`).
 */
const computingFilters = new Set([
  // sound
  ...words(`
    abench acompressor acontrast acopy acrossfade acrossover acrusher adeclick adeclip adecorrelate adelay
    adenorm aderivative adynamicequalizer adynamicsmooth aecho aemphasis aeval aexciter afade afftdn
    afftfilt afir aformat afreqshift afwtdn agate aiir aintegral ainterleave alatency alimiter allpass
    aloop amerge amix amultiply anequalizer anlmdn anlmf anlms anull apad aperms aphaser aphaseshift
    apsyclip apulsator arealtime aresample areverse asdr asegment aselect asetnsamples asetpts asetrate
    asettb ashowinfo asidedata asoftclip aspectralstats asplit astats astreamselect asubboost asubcut
    asupercut asuperpass asuperstop atempo atilt atrim axcorrelate bandpass bandreject bass biquad bs2b
    channelmap channelsplit chorus compand compensationdelay crossfeed crystalizer dcshift deesser
    dialoguenhance drmeter dynaudnorm earwax ebur128 equalizer extrastereo flanger haas hdcd headphone
    highpass highshelf join loudnorm lowpass lowshelf mcompand pan replaygain rubberband sidechaincompress
    sidechaingate silencedetect silenceremove speechnorm stereotools stereowiden superequalizer surround
    tiltshelf treble tremolo vibrato virtualbass volume volumedetect aevalsrc afirsrc anoisesrc anullsrc
    hilbert sinc sine anullsink
  `),
  // pictures
  ...words(`
    addroi alphaextract alphamerge amplify atadenoise avgblur bbox bench bilateral bitplanenoise
    blackdetect blackframe blend blockdetect blurdetect bm3d boxblur bwdif cas chromahold chromakey
    chromanr chromashift ciescope codecview colorbalance colorchannelmixer colorcontrast colorcorrect
    colorize colorkey colorhold colorlevels colormap colormatrix colorspace colortemperature convolution
    convolve copy crop cropdetect datascope dblur dctdnoiz deband deblock decimate deconvolve dedot
    deflate deflicker dejudder delogo despill detelecine dilation displace doubleweave drawbox drawgraph
    drawgrid edgedetect elbg entropy epx eq erosion estdif exposure extractplanes fade feedback fftdnoiz
    fftfilt field fieldmatch fieldorder fillborders floodfill format fps framepack framerate framestep
    freezedetect freezeframes fspp gblur geq gradfun graphmonitor grayworld greyedge guided haldclut hflip
    histeq histogram hqdn3d hqx hstack hsvhold hsvkey hue huesaturation hysteresis identity idet il
    inflate interlace interleave kerndeint kirsch lagfun latency lenscorrection limitdiff limiter loop
    lumakey lut lut2 lutrgb lutyuv maskedclamp maskedmax maskedmerge maskedmin maskedthreshold maskfun
    median mergeplanes mestimate midequalizer minterpolate mix monochrome morpho mpdecimate msad multiply
    negate nlmeans noformat noise normalize null oscilloscope overlay owdenoise pad palettegen perms
    perspective phase photosensitivity pixdesctest pixelize pixscope pp pp7 premultiply prewitt
    pseudocolor pullup qp random readeia608 readvitc realtime remap removegrain repeatfields reverse
    rgbashift roberts rotate sab scale scale2ref scdet scharr scroll segment select separatefields setdar
    setfield setparams setpts setrange setsar settb shear showinfo showpalette shuffleframes shufflepixels
    shuffleplanes sidedata signalstats siti smartblur sobel split spp stereo3d streamselect super2xsai
    swaprect swapuv tblend telecine thistogram threshold thumbnail tile tinterlace tlut2 tmedian
    tmidequalizer tmix tonemap tpad transpose trim unpremultiply unsharp untile v360 vaguedenoiser varblur
    vectorscope vflip vfrdet vibrance vif vignette vstack w3fdif waveform weave xbr xcorrelate xfade
    xmedian xstack yadif yaepblur zoompan zscale allrgb allyuv color colorchart colorspectrum gradients
    haldclutsrc mandelbrot mptestsrc nullsrc pal75bars pal100bars rgbtestsrc sierpinski smptebars
    smptehdbars testsrc testsrc2 yuvtestsrc nullsink
  `),
  // both
  ...words(`
    abitscope adrawgraph agraphmonitor ahistogram aphasemeter avectorscope concat showfreqs showspatial
    showspectrum showspectrumpic showvolume showwaves showwavespic spectrumsynth avsynctest afifo fifo
  `),
])

/** Filters that read or write files, with the settings that name them. */
const fileFilters: Record<string, string[]> = {
  ametadata: ['file'],
  arnndn: ['model', 'm'],
  ass: ['filename', 'f', 'fontsdir'],
  cellauto: ['filename', 'f'],
  cover_rect: ['cover'],
  curves: ['psfile', 'plot'],
  deshake: ['filename'],
  drawtext: ['fontfile', 'textfile'],
  fieldhint: ['hint'],
  find_rect: ['object'],
  firequalizer: ['dumpfile'],
  flite: ['textfile'],
  life: ['filename', 'f'],
  lut1d: ['file'],
  lut3d: ['file'],
  metadata: ['file'],
  nnedi: ['weights'],
  paletteuse: ['debug_kdtree'],
  psnr: ['stats_file', 'f'],
  removelogo: ['filename', 'f'],
  selectivecolor: ['psfile'],
  showcqt: ['fontfile', 'axisfile'],
  signature: ['filename'],
  ssim: ['stats_file', 'f'],
  vidstabdetect: ['result'],
  vidstabtransform: ['input'],
  vmafmotion: ['stats_file'],
}

/**
 * Filters that open media by themselves, with all the settings that they may have: others choose a demuxer, and to
 * some demuxers a name is a list of files or a graph.
 */
export const mediaFilters: Record<string, string[]> = {
  movie: words('filename seek_point sp streams s stream_index si loop discontinuity'),
  amovie: words('filename seek_point sp streams s stream_index si loop discontinuity'),
  subtitles: words('filename f original_size fontsdir alpha charenc stream_index si force_style'),
}

/** The first thing in a graph that isn't allowed; undefined where all is well. */
export function refusedInGraph(graph: string) {
  const filters = readFilterGraph(graph)
  return filters ? filters.find(filter => !isAllowed(filter))?.name : graph
}

function isAllowed(filter: GraphFilter) {
  const { name, settings } = filter
  // later versions of ffmpeg give more filters a file, and read a setting's value from one where its key has a "/"
  if (
    settings.some(({ key = '', value }) => key.includes('/') || (/file|dir/.test(key) && !isPlainPath(value)))
  )
    return false
  if (Object.hasOwn(mediaFilters, name)) return opensOnlyMedia(filter)
  if (!Object.hasOwn(fileFilters, name)) return computingFilters.has(name)
  // which setting a position means differs between versions, so each could be the file
  return settings.every(({ key, value }) => (key && !fileFilters[name]!.includes(key)) || isPlainPath(value))
}

function opensOnlyMedia({ name, settings }: GraphFilter) {
  return settings.every(({ key, value }, index) => {
    if (key ? !mediaFilters[name]!.includes(key) : index > 0) return false
    const namesFile = !key || key === 'filename' || key === 'f'
    return !namesFile || (isPlainPath(value) && hasMediaExtension(value))
  })
}
