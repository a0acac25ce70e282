import { tellPage } from './tell-page.ts'

/** The window's frame hears it and shows the panel in which users sign in. */
export const openSignIn = () => tellPage('quor-desktop-account')
