import type { Messages } from '../../catalogue.ts';

/** Of the group "dialogs". A package that opens tunnels says by these where each one leads. */
export const tunnelQuestions = {
  tunnelConfirmTitle: { en: 'Network tunnel', ru: 'Сетевой туннель' },
  tunnelConfirmOpen: { en: 'Open', ru: 'Открыть' },
  tunnelDelegatedMessage: {
    en: 'Let {{consumer}} reach {{remote}} through a tunnel?',
    ru: 'Разрешить плагину {{consumer}} обращаться к {{remote}} через туннель?',
  },
  tunnelDelegatedDetail: {
    en: '{{provider}} opens it through {{server}}. Every program on this computer can use it until it is closed.',
    ru: 'Его откроет {{provider}} через {{server}}. Пока он открыт, им может пользоваться любая программа на этом компьютере.',
  },
  tunnelLocalMessage: {
    en: 'Open a tunnel to {{remote}} through {{server}}?',
    ru: 'Открыть туннель к {{remote}} через {{server}}?',
  },
  tunnelRemoteMessage: {
    en: 'Open a tunnel from {{server}} to {{local}}?',
    ru: 'Открыть туннель с {{server}} к {{local}}?',
  },
  tunnelDynamicMessage: {
    en: 'Open a tunnel to the whole network of {{server}}?',
    ru: 'Открыть туннель ко всей сети {{server}}?',
  },
  tunnelLoopbackDetail: {
    en: 'Every program on this computer can use it until it is closed.',
    ru: 'Пока он открыт, им может пользоваться любая программа на этом компьютере.',
  },
  tunnelInterfaceDetail: {
    en: 'Other computers on your network can use it too.',
    ru: 'Им смогут пользоваться и другие компьютеры вашей сети.',
  },
  tunnelKeyDetail: {
    en: 'It logs in with the key that you have imported.',
    ru: 'Для входа берётся ключ, который вы импортировали.',
  },
} satisfies Messages;
