import { tellPage } from '#renderer/shell'

/** The window's frame hears it and shows the panel in which users sign in. */
export const openSignIn = () => tellPage('quor-desktop-account')
