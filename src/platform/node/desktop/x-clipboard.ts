import { on } from "node:events";
import { readFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";

/** In units of four bytes. What is longer, such as a list of thousands of files, is offered in pieces, and isn't read. */
const longest = 1 << 20;

/** What the programs of this X display have copied, in one of the types in which it is offered. Nothing where it isn't. */
export async function xClipboard(
  display: string,
  type: string,
  signal: AbortSignal,
): Promise<string | undefined> {
  const { createClient } = await import("x11");
  // The package throws where nobody can catch it when the keys of the display are there and can't be read.
  await readFile(process.env.XAUTHORITY || join(homedir(), ".Xauthority")).catch((error) => {
    if (error.code !== "ENOENT") throw error;
  });
  // A display that refuses us says so by this event alone, and without a listener that would end the host.
  const connect = promisify((done: Parameters<typeof createClient>[1]) => {
    createClient({ display, shm: false }, done).on("error", done);
  });
  const { client, screen } = await connect();
  try {
    const atom = (name: string) => promisify(client.InternAtom).call(client, false, name);
    const clipboard = await atom("CLIPBOARD");
    const wanted = await atom(type);
    // This window is never shown, but only a window can be given anything.
    const window = client.AllocID();
    client.CreateWindow(window, screen[0].root, 0, 0, 1, 1);
    client.ConvertSelection(window, clipboard, wanted, wanted, 0);
    for await (const [event] of on(client, "event", { signal })) {
      if (event.name !== "SelectionNotify") continue;
      if (!event.property) return undefined;
      const given = await promisify(client.GetProperty).call(client, true, window, wanted, 0, 0, longest);
      return given.type === wanted ? given.data.toString() : undefined;
    }
    return undefined;
  } finally {
    client.terminate();
  }
}
