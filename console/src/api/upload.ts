// Sends what is large, and notices when none of it goes out: `fetch` doesn't tell, and a browser waits for a quarter of
// an hour on a connection that a router has forgotten.

export type Payload = FormData | string | undefined;

/** How long none of it may go out before the connection counts as lost, in milliseconds. Slow ones take much at a time. */
const uploadPatience = 60_000;

export function upload(path: string, { method = 'POST', headers, body }: RequestInit): Promise<Response> {
  return new Promise((resolve, reject) => {
    const request = new XMLHttpRequest();
    let patience: ReturnType<typeof setTimeout> | undefined;
    const goOn = () => {
      clearTimeout(patience);
      patience = setTimeout(() => request.abort(), uploadPatience);
    };
    request.open(method, path);
    new Headers(headers).forEach((value, name) => request.setRequestHeader(name, value));
    request.upload.onprogress = goOn;
    request.upload.onloadend = () => clearTimeout(patience);
    request.onerror = request.onabort = reject;
    request.onload = () => {
      const type = request.getResponseHeader('Content-Type') ?? '';
      resolve(new Response(request.responseText, { status: request.status, headers: { 'Content-Type': type } }));
    };
    goOn();
    request.send(body as Payload);
  });
}
