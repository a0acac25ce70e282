/*
 * Builds complete widget-kit locales for three languages out of thirteen words each, laid over the
 * English locale. A table entry goes through the one builder, which spreads a word over all the
 * widgets that show it, such as `noData` for select, table and tree. The sets are built once, when
 * the module loads, and that works only because the builder is a hoisted function declaration; as
 * a `const` further down it would not exist yet.
 */
import english from 'element-plus/es/locale/lang/en'
import type { Language } from 'element-plus/es/locale'

/** Languages that the widget kit doesn't speak: the texts of the widgets that we use, the rest in English. */
export const ownSets = {
  fil: texts('fil', {
    loading: 'Naglo-load',
    noMatch: 'Walang tugma',
    noData: 'Walang data',
    choose: 'Pumili',
    message: 'Mensahe',
    confirm: 'OK',
    cancel: 'Kanselahin',
    close: 'Isara',
    clear: 'I-clear',
    invalid: 'Hindi wasto ang inilagay',
    failed: 'Hindi na-load',
    yes: 'Oo',
    no: 'Hindi',
  }),
  ur: texts('ur', {
    loading: 'لوڈ ہو رہا ہے',
    noMatch: 'کوئی نتیجہ نہیں ملا',
    noData: 'کوئی ڈیٹا نہیں',
    choose: 'منتخب کریں',
    message: 'پیغام',
    confirm: 'ٹھیک ہے',
    cancel: 'منسوخ کریں',
    close: 'بند کریں',
    clear: 'صاف کریں',
    invalid: 'غلط اندراج',
    failed: 'لوڈ نہیں ہو سکا',
    yes: 'ہاں',
    no: 'نہیں',
  }),
  mr: texts('mr', {
    loading: 'लोड होत आहे',
    noMatch: 'जुळणारे काही नाही',
    noData: 'डेटा नाही',
    choose: 'निवडा',
    message: 'संदेश',
    confirm: 'ठीक आहे',
    cancel: 'रद्द करा',
    close: 'बंद करा',
    clear: 'साफ करा',
    invalid: 'अवैध इनपुट',
    failed: 'लोड झाले नाही',
    yes: 'होय',
    no: 'नाही',
  }),
}

/**
 * `Record<Word, string>` makes each of these required, so a language that lacks one fails type
 * checking instead of showing a gap.
 */
type Word =
  | 'loading'
  | 'noMatch'
  | 'noData'
  | 'choose'
  | 'message'
  | 'confirm'
  | 'cancel'
  | 'close'
  | 'clear'
  | 'invalid'
  | 'failed'
  | 'yes'
  | 'no'

function texts(name: string, words: Record<Word, string>): Language {
  const { loading, noMatch, noData, choose, confirm, cancel, close, clear } = words
  const { el } = english
  // The spread comes first so that the sections below win. `colorpicker` and `table` keep their
  // other English texts, while sections without a spread are replaced whole and hold just the keys
  // written here.
  return {
    name,
    el: {
      ...el,
      colorpicker: { ...el.colorpicker, confirm, clear },
      select: { loading, noMatch, noData, placeholder: choose },
      dialog: { close },
      drawer: { close },
      messagebox: { title: words.message, confirm, cancel, error: words.invalid, close },
      popconfirm: { confirmButtonText: words.yes, cancelButtonText: words.no },
      table: { ...el.table, emptyText: noData },
      tree: { emptyText: noData },
      image: { error: words.failed },
    },
  }
}
