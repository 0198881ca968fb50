import type { Messages } from '../catalogue.ts';

/** What the host asks before one of its services does something for a plugin. */
export const product = {
  usageTitle: { en: 'Let “{{plugin}}” read your quota?', ru: 'Разрешить «{{plugin}}» узнать остаток лимита?' },
  usageHint: {
    en: 'Vorn runs the agent tool that you have installed, with its own login. The plugin gets the figures only.',
    ru: 'Vorn запустит установленного у вас агента с его собственным входом. Плагин получит только цифры.',
  },
  sshKeyTitle: { en: 'Add an SSH key to the agent?', ru: 'Добавить ключ SSH в агент?' },
  sshKeyHint: {
    en: '“{{plugin}}” asks for it. Until the agent ends, your programs can then sign in with the key.',
    ru: 'Об этом просит «{{plugin}}». Пока агент работает, ваши программы смогут входить с этим ключом.',
  },
  passphraseTitle: { en: 'The key has a passphrase', ru: 'Ключ защищён паролем' },
  passphraseHint: {
    en: 'Type it in a terminal. Neither Vorn nor the plugin sees it.',
    ru: 'Введите его в терминале. Ни Vorn, ни плагин его не увидят.',
  },
  allow: { en: 'Allow', ru: 'Разрешить' },
  addKey: { en: 'Add key', ru: 'Добавить ключ' },
  openTerminal: { en: 'Open terminal', ru: 'Открыть терминал' },
  cancel: { en: 'Cancel', ru: 'Отмена' },
  sshAddTerminal: { en: 'SSH key', ru: 'Ключ SSH' },
} satisfies Messages;
