// What a path says by itself, without a look at the disk.

/** The last part of a path, which names a folder or file well enough beside others. */
export const lastPart = (path: string) => path.split('/').filter(Boolean).at(-1) ?? path;
/** The folder that a path leads into; nothing for a bare name. */
export const parentOf = (path: string) => path.slice(0, Math.max(path.lastIndexOf('/'), 0));

/** Where a path leads that stands in this file. Both may begin at the same folder. */
export function pathFrom(file: string, path: string): string {
  const parts = path.startsWith('/') ? [''] : file.split('/').slice(0, -1);
  for (const part of path.split('/')) {
    const isTop = parts.at(-1) === '';
    if (part === '..' && !isTop) parts.pop();
    else if (!['', '.', '..'].includes(part)) parts.push(part);
  }
  return parts.join('/');
}
