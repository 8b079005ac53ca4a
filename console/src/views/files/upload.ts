// Brings files and folders from the person's machine.
import { api } from '../../api/client';
import { t } from '../../stores/preferences.svelte';
import { texts } from './texts';

export interface Upload {
  /** From the folder on that it goes to. */
  path: string;
  file: File;
}

const most = 95 * 1024 * 1024;

/** What was dropped, with all that is in its folders. */
export async function dropped(data: DataTransfer): Promise<Upload[]> {
  const uploads: Upload[] = [];
  const take = async (entry: FileSystemEntry, folder: string): Promise<void> => {
    if (entry.isFile) {
      const file = await new Promise<File>((resolve, reject) => (entry as FileSystemFileEntry).file(resolve, reject));
      uploads.push({ path: folder + file.name, file });
    } else if (entry.isDirectory) {
      const reader = (entry as FileSystemDirectoryEntry).createReader();
      // It tells a hundred at a time.
      for (;;) {
        const inner = await new Promise<FileSystemEntry[]>((resolve, reject) => reader.readEntries(resolve, reject));
        if (inner.length === 0) break;
        for (const each of inner) await take(each, `${folder}${entry.name}/`);
      }
    }
  };
  // The list is empty as soon as anything is awaited.
  const items = [...data.items].map((item) => ({ entry: item.webkitGetAsEntry(), file: item.getAsFile() }));
  for (const { entry, file } of items)
    if (entry) await take(entry, '');
    // A picture out of another page lies in no folder.
    else if (file) uploads.push({ path: file.name, file });
  return uploads;
}

/** With a file that has gone since it was chosen, browsers send nothing, nor say why. */
const isReadable = ({ file }: Upload) => {
  const reader = file.stream().getReader();
  const reading = reader.read().then(() => reader.cancel());
  return reading.then(
    () => true,
    () => false,
  );
};

/** The server takes 100 MB at once, so more goes in several requests. Returns what went wrong. */
export async function upload(folder: string, uploads: readonly Upload[], replaces: boolean): Promise<string[]> {
  const errors: string[] = [];
  let parcel: Upload[] = [];
  let size = 0;
  const send = async () => {
    if (parcel.length > 0) errors.push(...(await api.upload(folder, parcel, replaces ? 'replace' : 'skip')));
    parcel = [];
    size = 0;
  };
  const areReadable = await Promise.all(uploads.map(isReadable));
  for (const [index, each] of uploads.entries()) {
    const fault = each.file.size > most ? texts.tooLarge : !areReadable[index] && texts.unreadable;
    if (fault) {
      errors.push(t(fault, each.path));
      continue;
    }
    if (size + each.file.size > most) await send();
    parcel.push(each);
    size += each.file.size;
  }
  await send();
  return errors;
}
