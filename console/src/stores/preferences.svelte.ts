// Language, colours and who runs new sessions, kept in this browser.
import type { Backend } from '../api/types';
import { texts, type Text, type TextKey } from '../texts';

const ownTexts = {
  minutes: ['{0}m', '{0}分钟', '{0}分鐘'],
  hours: ['{0}h', '{0}小时', '{0}小時'],
} as const;

export const locales = { en: 'English', 'zh-CN': '简体中文', 'zh-TW': '繁體中文' } as const;
export type Locale = keyof typeof locales;
export type Theme = 'system' | 'light' | 'dark';

/** Keeps a text in this browser, which has only so much room. Nothing else may fail for that. */
export function keep(name: string, text: string): void {
  for (const isFull of [false, true])
    try {
      // What was sent stands in the conversations too: it makes room for what stands nowhere else.
      if (isFull) localStorage.removeItem('corvid-history');
      localStorage.setItem(name, text);
      return;
    } catch {
      // What was kept before stays.
    }
}

const isLocale = (text: string | null): text is Locale => text !== null && text in locales;

function usualLocale(): Locale {
  const language = navigator.language;
  if (!language.startsWith('zh')) return 'en';
  return /TW|HK|MO|Hant/.test(language) ? 'zh-TW' : 'zh-CN';
}

const stored = localStorage.getItem('nimbo-locale');
let locale = $state<Locale>(isLocale(stored) ? stored : usualLocale());
let theme = $state<Theme>((localStorage.getItem('corvid-theme') as Theme | null) ?? 'system');
let backend = $state<Backend>(localStorage.getItem('corvid-backend') === 'rpc' ? 'rpc' : 'quick');
const systemDark = matchMedia('(prefers-color-scheme: dark)');

function apply(): void {
  document.documentElement.lang = locale;
  const dark = theme === 'dark' || (theme === 'system' && systemDark.matches);
  document.documentElement.dataset.theme = dark ? 'dark' : 'light';
}
systemDark.addEventListener('change', apply);
apply();

export const preferences = {
  get locale() {
    return locale;
  },
  set locale(value: Locale) {
    locale = value;
    keep('nimbo-locale', value);
    apply();
  },
  get theme() {
    return theme;
  },
  set theme(value: Theme) {
    theme = value;
    keep('corvid-theme', value);
    apply();
  },
  /** Of new sessions. */
  get backend() {
    return backend;
  },
  set backend(value: Backend) {
    backend = value;
    keep('corvid-backend', value);
  },
};

/** A text in the chosen language, a shared one or a view's own; {0}, {1} stand for the values. */
export function t(key: TextKey | Text, ...values: (string | number)[]): string {
  const text = (typeof key === 'string' ? texts[key] : key)[locale === 'en' ? 0 : locale === 'zh-CN' ? 1 : 2];
  return text.replace(/\{(\d)\}/g, (_, index: string) => String(values[Number(index)] ?? ''));
}

const compact = $derived(new Intl.NumberFormat(locale, { notation: 'compact', maximumFractionDigits: 1 }));

/** A large number in few characters. */
export const count = (number: number) => compact.format(number);

export const money = (dollars: number) => `$${dollars.toFixed(dollars < 1 ? 3 : 2)}`;

/** As it is usual where the person lives, which the language alone doesn't tell. */
const place = $derived(navigator.languages.find((language) => language.startsWith(locale.slice(0, 2))) ?? locale);
/** Whether afternoons have hours of their own: by the first language, which may be none of ours. */
const { hourCycle } = new Intl.DateTimeFormat(navigator.language, { hour: 'numeric' }).resolvedOptions();
const clock = $derived(new Intl.DateTimeFormat(place, { hour: '2-digit', minute: '2-digit', hourCycle }));
const dateAndTime = $derived(new Intl.DateTimeFormat(place, { dateStyle: 'medium', timeStyle: 'short', hourCycle }));
const weekday = $derived(new Intl.DateTimeFormat(place, { weekday: 'short' }));
const date = $derived(new Intl.DateTimeFormat(place, { day: 'numeric', month: 'short' }));
const dateAndYear = $derived(new Intl.DateTimeFormat(place, { day: 'numeric', month: 'short', year: 'numeric' }));

/** The day of a time, as short as it is clear: of today, and of the night before, the hour. */
export function day(time: string | number): string {
  const then = new Date(time);
  const now = new Date();
  const hours = (now.getTime() - then.getTime()) / 3_600_000;
  const isToday = then.toDateString() === now.toDateString() || hours < 12;
  const isNear = hours < 6 * 24;
  const isClear = hours < 300 * 24;
  return (isToday ? clock : isNear ? weekday : isClear ? date : dateAndYear).format(then);
}

export const moment = (time: string | number) => dateAndTime.format(new Date(time));

/** How long ago it was, in two or three letters; the day where that says more. */
export function age(time: string | number): string {
  const minutes = Math.floor((Date.now() - new Date(time).getTime()) / 60_000);
  if (minutes < 1) return t(['now', '刚刚', '剛剛']);
  return minutes < 60 ? t(ownTexts.minutes, minutes) : minutes < 24 * 60 ? t(ownTexts.hours, Math.floor(minutes / 60)) : day(time);
}
