/** Lets the keyboard scroll what is longer or wider than its place, which not every browser does by itself. */
export function reachable(element: HTMLElement): void {
  const scrolls = element.scrollHeight > element.clientHeight || element.scrollWidth > element.clientWidth;
  if (scrolls) element.tabIndex = 0;
  else element.removeAttribute('tabindex');
}
