/*
 * Holds the English and Russian texts for faults in a plugin's native profiles, native operations
 * and sidecars. The entries go from a list to one profile or sidecar and then to its fields, and
 * many are general: {{field}} tells which part is at fault, so one text serves several fields.
 * Names from the manifest, such as "authorityDigest" or "declared-helpers", stay as they are in
 * the Russian text, because the reader has to find or type them in that spelling. The first texts
 * about a profile or a sidecar put {{id}} in quotes, as the id itself may be what is wrong; most
 * later ones print it bare.
 */
import type { Messages } from '../../catalogue.ts';

/**
 * Two digest entries must not be confused: nativeProfileDigestMissing is about the form, "sha256:"
 * and 64 hexadecimal digits (256 bits at 4 bits a digit), while nativeProfileDigest is about a
 * digest that no longer matches the profile. The port entry covers three rules at once: with a
 * range of 3000 to 3010 a fixed port 3005 fits, but 3020 does not, and neither does a range from
 * 3010 to 3000. A duplicate profile is reported for an id together with its platform. An empty
 * "sidecars" list and one that is too long share a text, whereas "nativeProfiles" has one for
 * each.
 */
export const native = {
  nativeProfiles: {
    en: '"nativeProfiles" must be a list of at least one profile',
    ru: 'Поле «nativeProfiles» должно быть непустым списком профилей',
  },
  nativeProfilesLimit: {
    en: '"nativeProfiles" has more than {{max}} profiles',
    ru: 'В «nativeProfiles» слишком много профилей: предел — {{max}}',
  },
  nativeProfile: {
    en: 'The native profile "{{id}}" must be an object with a valid "id", "platform", "surface", "authorityDigest" and "profile", and nothing else',
    ru: 'Нативный профиль «{{id}}» должен быть объектом только с полями «id» (допустимым), «platform», «surface», «authorityDigest» и «profile»',
  },
  nativeProfileEnum: {
    en: 'Native profile {{id}}: the value "{{value}}" of "{{field}}" is not allowed or is repeated',
    ru: 'Нативный профиль {{id}}: значение «{{value}}» в поле «{{field}}» недопустимо или повторяется',
  },
  nativeProfileDuplicate: {
    en: 'The native profile {{id}} is declared twice for {{platform}}',
    ru: 'Нативный профиль {{id}} объявлен для {{platform}} дважды',
  },
  nativeProfileDigestMissing: {
    en: 'Native profile {{id}}: "authorityDigest" must be "sha256:" and 64 hexadecimal digits',
    ru: 'Нативный профиль {{id}}: поле «authorityDigest» должно состоять из «sha256:» и 64 шестнадцатеричных цифр',
  },
  nativeProfileDigest: {
    en: 'The native profile {{id}} does not match its "authorityDigest": it was changed after the digest was taken',
    ru: 'Нативный профиль {{id}} не соответствует своему «authorityDigest»: его изменили после вычисления хеша',
  },
  nativeProfileField: {
    en: 'Native profile {{id}}: "{{field}}" is missing or of the wrong type',
    ru: 'Нативный профиль {{id}}: поле «{{field}}» отсутствует или имеет неверный тип',
  },
  nativeProfileLimit: {
    en: 'Native profile {{id}}: "{{field}}" has more than {{max}} entries',
    ru: 'Нативный профиль {{id}}: в «{{field}}» слишком много элементов, предел — {{max}}',
  },
  nativeProfileReferences: {
    en: 'Native profile {{id}}: "{{field}}" must be a list that is not empty',
    ru: 'Нативный профиль {{id}}: поле «{{field}}» должно быть непустым списком',
  },
  nativeProfileReference: {
    en: 'Native profile {{id}}: "{{reference}}" in "{{field}}" is malformed, repeated or not declared',
    ru: 'Нативный профиль {{id}}: ссылка «{{reference}}» в «{{field}}» записана неверно, повторяется или не объявлена',
  },
  nativeProfileUse: {
    en: 'Native profile {{id}}: "{{field}}" is not allowed or is malformed',
    ru: 'Нативный профиль {{id}}: поле «{{field}}» недопустимо или записано неверно',
  },
  nativeProfileUseId: {
    en: 'Native profile {{id}}: the id "{{use}}" in "{{field}}" is malformed or repeated',
    ru: 'Нативный профиль {{id}}: идентификатор «{{use}}» в «{{field}}» записан неверно или повторяется',
  },
  nativeProfileHelperOwned: {
    en: 'Native profile {{id}}: a target of helper programs needs "childProcesses" to be "declared-helpers", not "{{childProcesses}}"',
    ru: 'Нативный профиль {{id}}: для адреса вспомогательных программ поле «childProcesses» должно быть «declared-helpers», а не «{{childProcesses}}»',
  },
  nativeProfileListenerPort: {
    en: 'Native profile {{id}}: ports must lie from {{min}} to {{max}}, and a range must be in order and hold its fixed port',
    ru: 'Нативный профиль {{id}}: порты должны быть от {{min}} до {{max}}, а диапазон — идти по возрастанию и включать свой постоянный порт',
  },
  nativeProfileListenerExposure: {
    en: 'Native profile {{id}}: "{{field}}" does not fit the rest of a listener with the exposure "{{exposure}}"',
    ru: 'Нативный профиль {{id}}: поле «{{field}}» не согласуется с остальными полями слушателя с доступом «{{exposure}}»',
  },
  nativeProfileOutputRoute: {
    en: 'Native profile {{id}}: {{stream}} of the surface "{{surface}}" cannot go to "{{route}}"',
    ru: 'Нативный профиль {{id}}: поток {{stream}} процесса вида «{{surface}}» нельзя направить в «{{route}}»',
  },
  nativeProfileSurface: {
    en: 'Native profile {{id}}: the surface "{{surface}}" has no "{{field}}"',
    ru: 'Нативный профиль {{id}}: у процесса вида «{{surface}}» не бывает поля «{{field}}»',
  },
  nativeProfileContractDigest: {
    en: 'Native profile {{id}}: "{{field}}" must be "sha256:" and 64 hexadecimal digits',
    ru: 'Нативный профиль {{id}}: поле «{{field}}» должно состоять из «sha256:» и 64 шестнадцатеричных цифр',
  },
  nativeProfileCapability: {
    en: 'Native profile {{id}}: the surface "{{surface}}" needs the capability "{{capability}}"',
    ru: 'Нативный профиль {{id}}: для процесса вида «{{surface}}» нужно разрешение «{{capability}}»',
  },
  nativeOperations: {
    en: '"nativeOperations" is invalid at "{{field}}"',
    ru: 'Ошибка в «nativeOperations»: «{{field}}»',
  },
  nativeChildrenCatalogue: {
    en: 'The native children of the sidecars and the child operations do not match: {{detail}}',
    ru: 'Дочерние программы вспомогательных процессов не соответствуют дочерним операциям: {{detail}}',
  },
  sidecars: {
    en: '"sidecars" must be a list of 1 to {{max}} sidecars',
    ru: 'Поле «sidecars» должно быть списком вспомогательных процессов, от 1 до {{max}}',
  },
  sidecarField: {
    en: 'Sidecar "{{id}}": "{{field}}" is missing, not allowed or invalid',
    ru: 'Вспомогательный процесс «{{id}}»: поле «{{field}}» отсутствует, недопустимо или записано неверно',
  },
  sidecarDuplicate: {
    en: 'The sidecar {{id}} is declared twice',
    ru: 'Вспомогательный процесс {{id}} объявлен дважды',
  },
  sidecarEntryMissing: {
    en: 'Sidecar {{id}}: the package has no file {{path}}',
    ru: 'Вспомогательный процесс {{id}}: в пакете нет файла {{path}}',
  },
  sidecarOperation: {
    en: 'Sidecar {{id}}, operation "{{operation}}": "{{field}}" is missing, not allowed or invalid',
    ru: 'Вспомогательный процесс {{id}}, операция «{{operation}}»: поле «{{field}}» отсутствует, недопустимо или записано неверно',
  },
} satisfies Messages;
