// Pictures, films and sounds are asked for by the browser, which gives up when the line breaks.
import { api, insist } from './client';

/** What each was when it was asked for again, as some can't be shown at all. */
const tried = new WeakMap<object, string>();

const stateOf = (media: HTMLImageElement | HTMLMediaElement) =>
  `${'currentTime' in media ? media.currentTime : ''} ${media.src}`;

async function askAgain({ target: media }: Event): Promise<void> {
  if (!(media instanceof HTMLImageElement || media instanceof HTMLMediaElement)) return;
  const state = stateOf(media);
  if (tried.get(media) === state) return;
  tried.set(media, state);
  await insist(api.isThere);
  if (stateOf(media) !== state) return;
  if (media instanceof HTMLImageElement) media.src = media.src;
  else {
    const { currentTime } = media;
    media.load();
    media.currentTime = currentTime;
  }
}

document.addEventListener('error', (event) => void askAgain(event), true);
