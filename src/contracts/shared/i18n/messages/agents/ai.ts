/*
 * Holds the interface's English and Russian texts for work with agents: questions about a
 * selection, refactoring, checks of a change, failures, external agents, code layers and the index
 * for search by meaning. The nesting is part of each message's address, so a text is found by a
 * dotted path such as `inline.title` below its group. `satisfies Messages` demands both languages
 * for every message, yet keeps the exact names from which key types can be derived. The texts are
 * templates for `formatMessage`, which fills `{{name}}` and picks plural branches.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * Both languages of a message must use the same variable names, since a placeholder without a
 * value is shown with its braces. Russian plurals need `one`, `few`, `many` and `other`, the last
 * for fractions; English needs `one` and `other`. In `intelligence.changed`, a count of 0 gives
 * "Today", and 3 gives "3 days ago" or, through `few`, "3 дня назад". Where a Russian verb agrees
 * with the number, it stands inside the branches: `intelligence.saved` gives "Сохранена 1
 * конфигурация запуска" but "Сохранено 5 конфигураций запуска". Renaming a group or a message
 * changes its key.
 */
export const ai = {
  inline: {
    title: { en: 'Ask about the selection', ru: 'Спросить о выделенном' },
    instruction: { en: 'What should be done with the selection?', ru: 'Что сделать с выделенным?' },
    ask: { en: 'Ask', ru: 'Спросить' },
    working: { en: 'The agent is working…', ru: 'Агент работает…' },
    review: { en: 'Review the change', ru: 'Просмотреть правку' },
    openTask: { en: 'Open the task', ru: 'Открыть задачу' },
    close: { en: 'Close', ru: 'Закрыть' },
    saveFirst: {
      en: 'Save the file first: the agent reads it from the disk',
      ru: 'Сначала сохраните файл: агент читает его с диска',
    },
    otherChange: {
      en: 'The agent changed more than the selection, so the change is not offered here. Open the task to see it.',
      ru: 'Агент изменил не только выделенное, поэтому правка здесь не предлагается. Откройте задачу, чтобы её увидеть.',
    },
    fileChanged: {
      en: 'The file has changed meanwhile: ask again',
      ru: 'Файл за это время изменился: спросите ещё раз',
    },
  },
  refactoring: {
    title: { en: 'Plan a refactoring…', ru: 'Спланировать рефакторинг…' },
    goal: { en: 'What should the code be like?', ru: 'Каким должен стать код?' },
    unavailable: {
      en: 'Put the cursor into a symbol of a saved file',
      ru: 'Поставьте курсор на символ в сохранённом файле',
    },
  },
  context: {
    title: { en: 'Send this to the agent?', ru: 'Отправить это агенту?' },
    hint: {
      en: 'The agent gets what the program, the run or the profile shows:',
      ru: 'Агент получит то, что показывает программа, запуск или профиль:',
    },
    send: { en: 'Send', ru: 'Отправить' },
    never: {
      en: 'The project’s settings keep this from agents (AI: data of runs)',
      ru: 'Настройки проекта не дают отправить это агентам (ИИ: данные запусков)',
    },
  },
  verification: {
    passed: { en: 'The project’s checks have passed', ru: 'Проверки проекта пройдены' },
    failed: { en: 'The project’s checks have failed: {{reason}}', ru: 'Проверки проекта не пройдены: {{reason}}' },
    unverified: { en: 'This change is not verified: {{reason}}', ru: 'Эта правка не проверена: {{reason}}' },
  },
  checks: {
    incomplete: {
      en: 'problems, build and tests could not all be checked',
      ru: 'не удалось проверить и проблемы, и сборку, и тесты',
    },
    failed: {
      en: 'new problems, a failed build or failed tests',
      ru: 'новые проблемы, ошибка сборки или упавшие тесты',
    },
    otherChange: { en: 'it holds more than what was checked', ru: 'в ней есть не только то, что проверено' },
    idleTest: {
      en: 'the test reaches no new line, or finds no fault',
      ru: 'тест не выполняет новых строк или не находит ошибок',
    },
    notFaster: { en: 'it is not measurably faster', ru: 'измерения не показали ускорения' },
    testsFailed: { en: 'tests fail', ru: 'тесты падают' },
    noTests: { en: 'no test could run', ru: 'тесты не удалось запустить' },
    passesAnyway: { en: 'the test passes without the fix too', ru: 'тест проходит и без исправления' },
    failsAnyway: { en: 'the test fails with the fix too', ru: 'тест падает и с исправлением' },
    failsOtherwise: {
      en: 'without the fix the test does not get as far as a check of its own',
      ru: 'без исправления тест не доходит до собственной проверки',
    },
  },
  agentPlugin: {
    several: {
      en: 'Several plugins can run agents. Until you choose one, none does.',
      ru: 'Запускать агентов могут несколько плагинов. Пока вы не выберете один, этого не делает ни один.',
    },
    choose: { en: 'Choose the plugin that runs agents', ru: 'Выбрать плагин, который запускает агентов' },
    chooseShort: { en: 'Choose', ru: 'Выбрать' },
  },
  task: {
    open: { en: 'Open', ru: 'Открыть' },
    cancel: { en: 'Cancel', ru: 'Отменить' },
  },
  failures: {
    stale: {
      en: 'What the agent was asked about has changed meanwhile: ask again',
      ru: 'То, о чём спросили агента, за это время изменилось: спросите ещё раз',
    },
    noAnswer: {
      en: 'The plugin that runs the agents’ tasks is off or doesn’t answer',
      ru: 'Плагин, который выполняет задачи агентов, выключен или не отвечает',
    },
    ambiguous: {
      en: 'Several plugins can run the agents’ tasks, and none of them is chosen',
      ru: 'Выполнять задачи агентов могут несколько плагинов, и ни один не выбран',
    },
    cancelled: { en: 'The task was cancelled', ru: 'Задача отменена' },
    unconfirmed: {
      en: 'The tests have not confirmed the agent’s change, so it is not offered',
      ru: 'Тесты не подтвердили правку агента, поэтому она не предлагается',
    },
    coverage: { en: 'Run the tests with coverage first', ru: 'Сначала запустите тесты с покрытием' },
    project: {
      en: 'There is nothing to ask about: open the project and run its tests',
      ru: 'Спрашивать не о чем: откройте проект и запустите его тесты',
    },
    view: { en: 'The task has no view to open', ru: 'У задачи нет страницы, которую можно открыть' },
    other: { en: 'The agent’s task has failed ({{code}})', ru: 'Задача агента завершилась с ошибкой ({{code}})' },
  },
  externalAgent: {
    connect: { en: 'Connect an external agent', ru: 'Подключить внешнего агента' },
    disconnect: { en: 'Disconnect the external agent', ru: 'Отключить внешнего агента' },
    opened: {
      en: 'An external agent can work on the task now. Its tools: {{tools}}',
      ru: 'Внешний агент может работать над задачей. Его инструменты: {{tools}}',
    },
    closed: { en: 'The external agent is disconnected', ru: 'Внешний агент отключён' },
    taskEnded: {
      en: 'The task has ended, so the external agent is disconnected',
      ru: 'Задача завершена, поэтому внешний агент отключён',
    },
    lost: {
      en: 'The external agent is disconnected, since the gateway doesn’t answer',
      ru: 'Внешний агент отключён: шлюз не отвечает',
    },
    noGateway: {
      en: 'No external agent can connect, since the gateway doesn’t run',
      ru: 'Внешний агент не может подключиться: шлюз не запущен',
    },
    noTask: {
      en: 'No agent works on this task any more, so none can join it',
      ru: 'Над этой задачей уже никто не работает, поэтому подключиться к ней нельзя',
    },
    tooMany: {
      en: 'Too many external agents are connected. Disconnect one first',
      ru: 'Подключено слишком много внешних агентов. Сначала отключите одного из них',
    },
    failed: {
      en: 'The external agent could not be connected ({{code}})',
      ru: 'Не удалось подключить внешнего агента ({{code}})',
    },
    unverified: {
      en: 'An external agent made this change, and nothing has checked it',
      ru: 'Правку сделал внешний агент, и её ничто не проверило',
    },
  },
  menu: { en: 'AI', ru: 'ИИ' },
  automations: { en: 'Automations', ru: 'Автоматизации' },
  automationReviewTitle: { en: 'Enable automation', ru: 'Включить автоматизацию' },
  automationReviewHint: {
    en: 'Review schedule, agent, model, workspace, tools and destination.',
    ru: 'Проверьте расписание, агента, модель, рабочую область, инструменты и назначение.',
  },
  automationEnable: { en: 'Enable', ru: 'Включить' },
  sessionFailed: { en: 'The session has failed', ru: 'Сессия завершилась с ошибкой' },
  intelligence: {
    explain: { en: 'Explain', ru: 'Объяснить' },
    fix: { en: 'Fix', ru: 'Исправить' },
    why: { en: 'Why is this code so?', ru: 'Почему код такой?' },
    whyTitle: { en: 'Why “{{name}}” is so', ru: 'Почему так: «{{name}}»' },
    closeWhy: { en: 'Close', ru: 'Закрыть' },
    nothingKnown: {
      en: 'No commit and no test run tells anything of this code yet',
      ru: 'Ни коммиты, ни запуски тестов пока ничего не говорят об этом коде',
    },
    coveringTest: { en: 'Covered by {{test}}', ru: 'Покрыто тестами из {{test}}' },
    noSymbol: {
      en: 'No language server knows a symbol on this line',
      ru: 'Ни один языковой сервер не знает символа на этой строке',
    },
    noProject: { en: 'No folder is open', ru: 'Папка не открыта' },
    layers: { en: 'Code layers', ru: 'Слои кода' },
    layerOn: { en: 'shown', ru: 'показан' },
    layerEmpty: { en: 'nothing in this file', ru: 'в этом файле ничего нет' },
    disableLayers: { en: 'Hide all layers', ru: 'Скрыть все слои' },
    coverage: { en: 'Test coverage', ru: 'Покрытие тестами' },
    cpu: { en: 'CPU time', ru: 'Время процессора' },
    failure: { en: 'Test failures', ru: 'Ошибки тестов' },
    owner: { en: 'Owners', ru: 'Владельцы' },
    review: { en: 'Review findings', ru: 'Замечания проверки' },
    decision: { en: 'Decision', ru: 'Решение' },
    churn: { en: 'Recent changes, days ago', ru: 'Недавние изменения, дней назад' },
    covered: { en: 'Reached by tests', ru: 'Выполняется тестами' },
    uncovered: { en: 'Not reached by tests', ru: 'Не выполняется тестами' },
    coverageShare: { en: '{{percent}}% covered', ru: 'покрыто {{percent}} %' },
    cpuShare: { en: '{{percent}}% of the CPU time', ru: '{{percent}} % времени процессора' },
    failures: {
      en: '{count, plural, one {# failed test} other {# failed tests}}',
      ru: '{count, plural, one {# упавший тест} few {# упавших теста} many {# упавших тестов} other {# упавшего теста}}',
    },
    changes: {
      en: '{count, plural, one {# recent change} other {# recent changes}}',
      ru: '{count, plural, one {# недавнее изменение} few {# недавних изменения} many {# недавних изменений} other {# недавнего изменения}}',
    },
    changed: {
      en: '{count, plural, =0 {Today} one {# day ago} other {# days ago}}: {{summary}}',
      ru: '{count, plural, =0 {Сегодня} one {# день назад} few {# дня назад} many {# дней назад} other {# дня назад}}: {{summary}}',
    },
    configure: { en: 'Propose run configurations', ru: 'Предложить конфигурации запуска' },
    save: { en: 'Save the chosen ones', ru: 'Сохранить выбранные' },
    saved: {
      en: '{count, plural, one {# run configuration was saved} other {# run configurations were saved}}',
      ru: '{count, plural, one {Сохранена # конфигурация запуска} few {Сохранено # конфигурации запуска} many {Сохранено # конфигураций запуска} other {Сохранено # конфигурации запуска}}',
    },
    staleProposals: {
      en: 'The project’s build files have changed meanwhile: ask for proposals anew',
      ru: 'Файлы сборки проекта за это время изменились: запросите предложения заново',
    },
    execute: { en: 'Run', ru: 'Выполнить' },
    commandRefused: { en: 'The command can’t be run: {{code}}', ru: 'Команду нельзя выполнить: {{code}}' },
    environment: { en: 'Changes more than this project', ru: 'Изменяет не только этот проект' },
    whyFailed: { en: 'Why the run failed', ru: 'Почему запуск не удался' },
    reviewFix: { en: 'Review the change of the configuration', ru: 'Проверить изменение конфигурации' },
    source: { en: 'Show the source', ru: 'Показать источник' },
    badReport: { en: 'The agent’s answer can’t be used', ru: 'Ответ агента нельзя использовать' },
    unavailable: { en: 'This can’t be shown any more', ru: 'Это больше нельзя показать' },
    routeUnavailable: { en: 'Open a project and its file first', ru: 'Сначала откройте проект и его файл' },
    ruleUnavailable: {
      en: 'This problem has no description of its rule, on which an explanation could rest',
      ru: 'У этой проблемы нет описания правила, на которое могло бы опереться объяснение',
    },
  },
  intent: {
    placeholder: { en: 'Describe what the code does', ru: 'Опишите, что делает код' },
    byMeaning: { en: 'Search by meaning', ru: 'Искать по смыслу' },
    disabled: { en: 'Search by meaning is off', ru: 'Поиск по смыслу выключен' },
    building: {
      en: 'Building the index: {count, plural, one {# file} other {# files}} done',
      ru: 'Индекс строится: {count, plural, one {готов # файл} few {готово # файла} many {готово # файлов} other {готово # файла}}',
    },
  },
  index: {
    endpoint: { en: 'Embeddings service', ru: 'Сервис векторов' },
    model: { en: 'Model', ru: 'Модель' },
    dimensions: { en: 'Numbers in a vector', ru: 'Чисел в векторе' },
    size: { en: 'Largest index, in MB', ru: 'Наибольший индекс, МБ' },
    secret: { en: 'Key of the service', ru: 'Ключ сервиса' },
    secretStored: { en: 'Stored', ru: 'Сохранён' },
    consent: { en: 'Send code to the service', ru: 'Отправлять код сервису' },
    consentTo: {
      en: 'Parts of this project may go to {{host}}',
      ru: 'Части этого проекта можно отправлять на {{host}}',
    },
    hint: {
      en: 'With an OpenAI-compatible embeddings service, on this computer or elsewhere, the palette finds code by what it does. Its address ends in “/v1”.',
      ru: 'С сервисом векторов, совместимым с OpenAI, на этом компьютере или на другом, палитра находит код по смыслу. Его адрес оканчивается на «/v1».',
    },
    incomplete: {
      en: 'Nothing is stored yet: an address ending in “/v1” (outside this computer with https), a model and the length of its vectors are needed.',
      ru: 'Пока ничего не сохранено: нужны адрес с «/v1» на конце (вне этого компьютера с https), модель и длина её векторов.',
    },
    setUp: {
      en: 'Enter an embeddings service in the settings, under “AI”',
      ru: 'Укажите сервис векторов в настройках, в разделе «Искусственный интеллект»',
    },
    notSetUp: { en: 'No service is entered yet', ru: 'Сервис ещё не указан' },
    notAllowed: {
      en: 'The service is on another computer: allow sending code to it',
      ru: 'Сервис находится на другом компьютере: разрешите отправлять ему код',
    },
    needsConsent: {
      en: 'The service is on another computer: allow it in the settings, under “AI”',
      ru: 'Сервис находится на другом компьютере: разрешите его в настройках, в разделе «Искусственный интеллект»',
    },
    silent: { en: 'The embeddings service doesn’t answer', ru: 'Сервис векторов не отвечает' },
    keyMissing: { en: 'The key of the embeddings service is missing', ru: 'Нет ключа сервиса векторов' },
    otherSize: {
      en: 'The embeddings service answers vectors of another length',
      ru: 'Сервис векторов отвечает векторами другой длины',
    },
    insideProject: {
      en: 'The index would lie inside this project, which holds the application’s own data',
      ru: 'Индекс лежал бы внутри этого проекта, в котором хранятся данные самого приложения',
    },
    failed: { en: 'The index could not be built: {{reason}}', ru: 'Не удалось построить индекс: {{reason}}' },
    ready: {
      en: 'Ready. Files: {{files}}, symbols: {{symbols}}',
      ru: 'Готов. Файлов: {{files}}, символов: {{symbols}}',
    },
    truncated: {
      en: 'Full, and the project has more. Files: {{files}}, symbols: {{symbols}}',
      ru: 'Заполнен, а в проекте есть ещё. Файлов: {{files}}, символов: {{symbols}}',
    },
    match: { en: 'Closeness {{percent}}%', ru: 'Близость {{percent}} %' },
  },
} satisfies Messages;
