import type { Messages } from '../catalogue.ts';

/** The frame of the panels at the window's edges. */
export const panels = {
  leftBar: { en: 'Left panels', ru: 'Панели слева' },
  rightBar: { en: 'Right panels', ru: 'Панели справа' },
  bottom: { en: 'Bottom panel', ru: 'Нижняя панель' },
  resize: { en: 'Size of the panel', ru: 'Размер панели' },
  hide: { en: 'Hide panel', ru: 'Скрыть панель' },
  moveUp: { en: 'Move up', ru: 'Переместить вверх' },
  moveDown: { en: 'Move down', ru: 'Переместить вниз' },
  moveLeft: { en: 'Move to the left side', ru: 'Переместить на левую сторону' },
  moveRight: { en: 'Move to the right side', ru: 'Переместить на правую сторону' },
} satisfies Messages;
