// Async hooks would tell all of this too, but they slow down every promise of the process.

let cryptoCalls = 0;
let cryptoDone = 0;

const subtle = Object.getPrototypeOf(crypto.subtle);
for (const name of Object.getOwnPropertyNames(subtle)) {
  const call = subtle[name];
  if (name === "constructor") continue;
  subtle[name] = function (...args: unknown[]) {
    cryptoCalls++;
    return call.apply(this, args).finally(() => cryptoDone++);
  };
}

/** Files, Web Crypto and name look-ups run in threads of Node's own, so its loop can be idle while they work. */
export function nodeIsWorking(): boolean {
  return (
    cryptoCalls > cryptoDone ||
    process.getActiveResourcesInfo().some((kind) => /^(FSReq|CloseReq|GetAddrInfo)/.test(kind))
  );
}
