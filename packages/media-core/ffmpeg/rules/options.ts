/*
 * Holds the options that ffmpeg and ffprobe calls may carry, each name with a rule for its value.
 * `rows` turns a running list of names into map entries with one rule, and the tables are spread
 * together from such rows, so both programs share the listing and input options. Rules for graphs,
 * paths, muxers and encoder settings lean on the neighbouring modules. Nothing here parses a
 * command: a lookup has to tell `undefined`, a name without a row, from `null`, an option that
 * takes no value.
 */
import { areEncoderSettings } from './encoder-settings.ts'
import { refusedInGraph } from './filters.ts'
import { isPlainPath, isSegmenter, muxers } from './formats.ts'
import { words } from './words.ts'

/** `null` for an option that stands alone; else a function that gives what is wrong with its value, if anything. */
export type OptionRule = null | ((value: string) => string | undefined)
export type OptionTable = ReadonlyMap<string, OptionRule>

/**
 * Accepts even an empty value, yet differs from `null`: the option still has a value after it.
 */
const anyValue: OptionRule = () => undefined
/**
 * Turns a yes-or-no test into a rule that gives back the refused value itself. A refused empty
 * value is therefore an empty string, so the result has to be compared with `undefined` and not
 * tested for truth.
 */
const only = (test: (value: string) => boolean) => (value: string) => (test(value) ? undefined : value)
/**
 * Names are split at any white space, so the lists may run over several lines.
 */
const rows = (rule: OptionRule, names: string) => words(names).map(name => [name, rule] as const)

/** What may follow a question such as `-encoders`. */
export const listingOptions: OptionTable = new Map([
  ...rows(null, 'hide_banner'),
  ...rows(anyValue, 'v loglevel'),
])

/** How an input is read, in both programs. */
const reading = rows(
  anyValue,
  `analyzeduration probesize fpsprobesize max_probe_packets fflags flags flags2 err_detect strict threads thread_type
   skip_frame skip_loop_filter lowres ignore_editlist ignore_loop framerate video_size pixel_format sub_charenc`,
)

/**
 * The output format has to be `json`, alone or with settings: `json=compact=1` passes, `jsonx` and
 * `xml` are refused.
 */
export const ffprobeOptions: OptionTable = new Map([
  ...listingOptions,
  ...reading,
  ...rows(
    null,
    `show_format show_streams show_chapters show_programs show_frames show_packets show_data show_error
     show_private_data noshow_private_data show_versions show_program_version show_library_versions
     show_pixel_formats count_frames count_packets unit prefix byte_binary_prefix sexagesimal pretty bitexact`,
  ),
  ...rows(
    anyValue,
    'select_streams show_entries read_intervals show_data_hash show_optional_fields show_log',
  ),
  ...rows(
    only(value => /^json(=|$)/.test(value)),
    'of print_format',
  ),
])

/**
 * Options whose value is a whole filter graph. A name added here also gets the graph check in
 * `ffmpegOptions`: for `scale=640:-1,zmq` the rule gives `zmq`, the first filter that isn't
 * allowed.
 */
export const graphOptions = words('vf af filter filter_complex lavfi')

/**
 * In a map the later of two equal names wins, so the rows with real tests stand last and a name
 * among them can't be loosened by a row above. `segment_format` takes `mp4` but not `segment`,
 * though that is in `muxers`: a segmenter would again choose a muxer by itself.
 */
export const ffmpegOptions: OptionTable = new Map([
  ...listingOptions,
  ...reading,
  ...rows(
    null,
    `y nostdin stats nostats benchmark xerror an vn sn dn re shortest copyts start_at_zero copyinkf bitexact
     accurate_seek noaccurate_seek noautorotate noautoscale ignore_unknown copy_unknown fix_sub_duration`,
  ),
  // streams and times
  ...rows(
    anyValue,
    `map map_metadata map_chapters metadata disposition discard tag vtag atag streamid timecode timestamp
     t to ss sseof fs itsoffset itsscale stream_loop readrate frames vframes aframes r fpsmax vsync fps_mode async
     copytb time_base enc_time_base avoid_negative_ts output_ts_offset muxdelay muxpreload max_delay
     max_interleave_delta max_muxing_queue_size thread_queue_size filter_threads filter_complex_threads
     max_error_rate abort_on reinit_filter hwaccel bsf`,
  ),
  // pictures and sound
  ...rows(
    anyValue,
    `s aspect sar pix_fmt sws_flags sws_dither color_range color_primaries color_trc colorspace
     chroma_sample_location field_order bits_per_raw_sample ar ac sample_fmt channel_layout ch_layout
     guess_layout_max dither_method resampler`,
  ),
  // encoders
  ...rows(
    anyValue,
    `c codec vcodec acodec scodec b ab q aq qscale global_quality crf crf_max qp qmin qmax qdiff qcomp maxrate
     minrate bufsize g keyint_min bf refs sc_threshold b_strategy force_key_frames forced-idr preset tune profile
     level tier pass coder trellis mbd cmp subcmp subq me_method me_range slices aq-mode aq-strength psy psy-rd
     rc-lookahead weightb weightp b-pyramid mbtree deblock partitions nal-hrd aud a53cc
     deadline quality speed cpu-used row-mt tiles tile-columns tile-rows frame-parallel auto-alt-ref lag-in-frames
     arnr-maxframes arnr-strength static-thresh error-resilient sharpness lossless still-picture usage
     compression_level pred huffman gifflags vendor bits_per_mb quant_mat alpha_bits
     cq rc realtime allow_sw cutoff frame_size application frame_duration vbr abr joint_stereo mapping_family
     aac_coder`,
  ),
  // muxers
  ...rows(
    anyValue,
    `movflags brand use_editlist write_tmcd video_track_timescale movie_timescale frag_duration min_frag_duration
     frag_size cues_to_front reserve_index_space cluster_size_limit cluster_time_limit default_mode
     id3v2_version write_id3v1 write_xing write_bext rf64 muxrate mpegts_flags flvflags hash
     loop plays final_delay update start_number frame_pts
     segment_time segment_time_delta segment_times segment_frames segment_wrap segment_start_number
     segment_list_type segment_list_size reset_timestamps break_non_keyframes`,
  ),
  // what the format may be depends on the file that follows it
  ['f', anyValue],
  ...graphOptions.map(name => [name, refusedInGraph] as const),
  ...rows(only(isPlainPath), 'attach passlogfile segment_list'),
  ...rows(only(areEncoderSettings), 'x264-params x264opts x265-params svtav1-params'),
  ...rows(
    only(name => muxers.has(name) && !isSegmenter(name)),
    'segment_format',
  ),
])
