// A form is open for long, and another page may store something meanwhile. That stays: only what was changed here goes on
// top of it.

type Members = Record<string, unknown>;
const isObject = (value: unknown): value is Members =>
  typeof value === 'object' && value !== null && !Array.isArray(value);
const isNames = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((name) => typeof name === 'string');

/** What is stored by now, with what somebody has made of `before`. Members that they have taken away are undefined. */
export function onTop<Value extends object>(stored: Value, before: Value, now: Value): Value;
export function onTop(stored: Members, before: Members, now: Members): Members {
  const result = { ...stored };
  for (const name of Object.keys({ ...before, ...now })) {
    const [old, wanted, there] = [before[name], now[name], stored[name]];
    if (JSON.stringify(old) === JSON.stringify(wanted)) continue;
    if (isObject(old) && isObject(wanted) && isObject(there)) result[name] = onTop(there, old, wanted);
    else if (isNames(old) && isNames(wanted) && isNames(there))
      result[name] = [
        ...there.filter((each) => wanted.includes(each) || !old.includes(each)),
        ...wanted.filter((each) => !there.includes(each) && !old.includes(each)),
      ];
    else result[name] = wanted;
  }
  return result;
}
