import type { Messages } from '../../catalogue.ts';

/** What a plugin's native program may do, one sentence for each member of its profile. */
export const nativeAuthority = {
  environment: {
    'minimal-headless': { en: 'Starts with a minimal environment', ru: 'Запускается с минимальным окружением' },
    'interactive-user-profile': {
      en: 'Starts with your environment and your home folder',
      ru: 'Запускается с вашим окружением и вашей домашней папкой',
    },
  },
  directory: {
    private: { en: 'Works in a temporary folder of its own', ru: 'Работает в собственной временной папке' },
    'bound-root': {
      en: 'Works in a folder that the plugin was given',
      ru: 'Работает в папке, доступ к которой дан плагину',
    },
    'interactive-profile': {
      en: 'Works in the folder where your terminal starts',
      ru: 'Работает в папке, где запускается ваш терминал',
    },
  },
  children: {
    none: { en: 'Starts no other programs', ru: 'Не запускает другие программы' },
    'declared-helpers': {
      en: 'Starts only the declared helper programs',
      ru: 'Запускает только объявленные вспомогательные программы',
    },
    'contained-tool-owned': {
      en: 'Starts programs of its own choice, which end with it',
      ru: 'Запускает программы по своему выбору; они завершаются вместе с ней',
    },
    'interactive-tool-owned': {
      en: 'Starts any program that you could start',
      ru: 'Запускает любые программы, которые можете запустить вы',
    },
  },
  helpers: { en: 'Helper programs: {{names}}', ru: 'Вспомогательные программы: {{names}}' },
  interactiveHelpers: { en: 'May open your own programs: {{names}}', ru: 'Может открывать ваши программы: {{names}}' },
  interactions: { en: 'Uses the system: {{names}}', ru: 'Обращается к системе: {{names}}' },
  source: {
    'host-binding': { en: 'Is handed {{class}} ({{access}})', ru: 'Получает от приложения {{class}} ({{access}})' },
    'native-discovery': {
      en: 'Finds {{class}} by itself ({{access}})',
      ru: 'Находит самостоятельно {{class}} ({{access}})',
    },
  },
  write: { en: 'Writes to {{class}} ({{operations}})', ru: 'Пишет в {{class}} ({{operations}})' },
  network: {
    none: { en: 'Does not use the network', ru: 'Не использует сеть' },
    'interactive-tool-owned': {
      en: 'Reaches any network address; the application does not limit it',
      ru: 'Обращается к любым сетевым адресам; приложение их не ограничивает',
    },
  },
  target: {
    'fixed-origin': {
      en: 'Network, {{id}}: the fixed addresses of {{names}}',
      ru: 'Сеть, {{id}}: постоянные адреса из {{names}}',
    },
    'validated-parameter': {
      en: 'Network, {{id}}: addresses that the application checks by {{names}}',
      ru: 'Сеть, {{id}}: адреса, которые приложение проверяет по правилам {{names}}',
    },
    'source-derived': {
      en: 'Network, {{id}}: addresses taken from {{names}}',
      ru: 'Сеть, {{id}}: адреса, взятые из {{names}}',
    },
    'bound-endpoint': {
      en: 'Network, {{id}}: the address that the application supplies as {{names}}',
      ru: 'Сеть, {{id}}: адрес, который приложение передаёт как {{names}}',
    },
    'declared-helper-owned': {
      en: 'Network, {{id}}: addresses chosen by {{names}}; the application does not limit them',
      ru: 'Сеть, {{id}}: адреса выбирает {{names}}; приложение их не ограничивает',
    },
  },
  listener: {
    en: 'Listens on this machine only, port {{ports}}',
    ru: 'Принимает соединения только с этого компьютера, порт {{ports}}',
  },
  output: { en: 'Output: {{stdout}}; errors: {{stderr}}', ru: 'Вывод: {{stdout}}; ошибки: {{stderr}}' },
  /** What the names in the sentences mean. */
  words: {
    discard: { en: 'nowhere', ru: 'никуда' },
    'projected-data': { en: 'agreed fields, to the plugin', ru: 'условленные поля — плагину' },
    'domain-text': { en: 'to the plugin, as text', ru: 'плагину, текстом' },
    'host-log': { en: 'to the plugin log', ru: 'в журнал плагинов' },
    'visible-terminal': { en: 'to a terminal that you see', ru: 'в терминал, который вы видите' },
    'framed-protocol': { en: 'to the plugin, as messages', ru: 'плагину, сообщениями' },
    'private-child-protocol': { en: 'to its own programs', ru: 'собственным программам' },
    'browser-open': { en: 'opening the browser', ru: 'открытие браузера' },
    'credential-ui': { en: 'asking for passwords', ru: 'запрос паролей' },
    'desktop-ui': { en: 'windows of its own', ru: 'собственные окна' },
    notification: { en: 'notifications', ru: 'уведомления' },
    clipboard: { en: 'the clipboard', ru: 'буфер обмена' },
    'd-bus': { en: 'D-Bus', ru: 'D-Bus' },
    'windows-registry': { en: 'the Windows registry', ru: 'реестр Windows' },
    'workspace-vcs-config': { en: 'the project’s version control settings', ru: 'настройки контроля версий проекта' },
    'user-tool-config': { en: 'your settings of other tools', ru: 'ваши настройки других программ' },
    'system-tool-config': {
      en: 'this computer’s settings of other tools',
      ru: 'настройки других программ на этом компьютере',
    },
    'credential-helper': { en: 'the password manager', ru: 'менеджер паролей' },
    'ssh-config': { en: 'your SSH settings', ru: 'ваши настройки SSH' },
    'ssh-known-hosts': { en: 'the hosts that SSH knows', ru: 'известные SSH узлы' },
    'ssh-agent': { en: 'the keys in the SSH agent', ru: 'ключи из агента SSH' },
    'os-keychain': { en: 'the system’s keychain', ru: 'системную связку ключей' },
    'trust-store': { en: 'trusted certificates', ru: 'доверенные сертификаты' },
    proxy: { en: 'the proxy settings', ru: 'настройки прокси' },
    'docker-context': { en: 'your Docker connection', ru: 'ваше подключение к Docker' },
    kubeconfig: { en: 'your Kubernetes connections', ru: 'ваши подключения к Kubernetes' },
    'cloud-credential-chain': { en: 'your cloud sign-ins', ru: 'ваши входы в облачные службы' },
    'provider-profile': { en: 'your profile at the provider', ru: 'ваш профиль у поставщика' },
    'provider-credential': { en: 'your key or sign-in at the provider', ru: 'ваш ключ или вход у поставщика' },
    'provider-session-store': { en: 'the tool’s stored sessions', ru: 'сохранённые сеансы программы' },
    read: { en: 'read', ru: 'чтение' },
    'read-write': { en: 'read and write', ru: 'чтение и запись' },
    invoke: { en: 'use', ru: 'использование' },
    'bound-root': { en: 'a folder that the plugin was given', ru: 'папку, доступ к которой дан плагину' },
    'private-temp': { en: 'a temporary folder of its own', ru: 'собственную временную папку' },
    'repository-metadata': { en: 'the repository’s own data', ru: 'служебные данные репозитория' },
    'tool-cache': { en: 'the tool’s cache', ru: 'кэш программы' },
    'credential-store': { en: 'stored passwords and keys', ru: 'хранилище паролей и ключей' },
    create: { en: 'create', ru: 'создание' },
    modify: { en: 'change', ru: 'изменение' },
    delete: { en: 'delete', ru: 'удаление' },
    'ssh-client': { en: 'the SSH client', ru: 'клиент SSH' },
    'exec-credential': { en: 'programs that sign in', ru: 'программы для входа' },
    'keychain-helper': { en: 'the keychain’s program', ru: 'программа связки ключей' },
    'vcs-hook': { en: 'the repository’s hooks', ru: 'хуки репозитория' },
    'filter-or-diff-driver': {
      en: 'the repository’s filters and comparison tools',
      ru: 'фильтры и программы сравнения репозитория',
    },
    signer: { en: 'the signing program', ru: 'программа подписи' },
    'proxy-helper': { en: 'the proxy’s program', ru: 'программа прокси' },
    'provider-child': { en: 'the tool’s own programs', ru: 'собственные программы инструмента' },
    'platform-launcher': { en: 'the system’s launcher', ru: 'системная программа запуска' },
  },
} satisfies Messages;
