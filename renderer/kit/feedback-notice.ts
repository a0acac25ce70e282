import { ElButton, ElMessage } from 'element-plus'
import { defineComponent, h, onBeforeUnmount, watch } from 'vue'
import { currentMessageLanguage, userErrorText } from '#renderer/i18n'

/**
 * Shows its message as a notice at the top of the window while there is one, and draws nothing in place. Errors
 * stay until they are closed; information goes by itself.
 */
export const FeedbackNotice = defineComponent({
  name: 'FeedbackNotice',
  props: {
    message: { type: String, default: '' },
    /** The text of a button beside the message. */
    action: { type: String, default: '' },
    disabled: Boolean,
    error: { type: Boolean, default: true },
    active: { type: Boolean, default: true },
  },
  emits: { action: () => true, close: () => true },
  setup(props, { emit, slots }) {
    let shown: { close: () => void; replaced?: true } | undefined

    const hide = () => {
      if (!shown) return
      shown.replaced = true
      shown.close()
      shown = undefined
    }

    const content = () =>
      h('div', { class: 'fx-notice' }, [
        h('span', props.error ? userErrorText(props.message) : props.message),
        props.action &&
          h(
            ElButton,
            { size: 'small', disabled: props.disabled, onClick: () => emit('action') },
            () => props.action,
          ),
        slots.default?.(),
      ])

    const show = () => {
      hide()
      if (!props.active || !props.message) return
      const notice: NonNullable<typeof shown> = ElMessage({
        message: content,
        type: props.error ? 'error' : 'info',
        showClose: props.error,
        duration: props.error ? 0 : 4000,
        customClass: props.error ? '' : 'fx-toast-timed',
        onClose: () => notice.replaced || emit('close'),
      })
      shown = notice
    }

    watch(() => [{ ...props }, currentMessageLanguage()], show, { immediate: true })
    onBeforeUnmount(hide)
    return () => null
  },
})
