/** More would push the shortcuts out of a low window; the project switcher has them all. */
export const MAX_WELCOME_FOLDERS = 5;
