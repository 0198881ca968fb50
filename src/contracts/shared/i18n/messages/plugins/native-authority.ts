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
} satisfies Messages;
