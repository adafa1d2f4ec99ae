import type { Fields } from "#relay/server/requests/calls.ts";
import { zidureCommands, zidureLists } from "#relay/zidure/commands.ts";
import type { TestRelay } from "../relay-switches.ts";

/**
 * Does what whoever runs the relay can do on its public side, as on the command line. A relay that is a program of its own is
 * named by its folder.
 */
export async function runsRelay(
  relay: TestRelay | string,
  command: string,
  what: string,
  named: { note?: string; credit?: string } = {},
): Promise<string> {
  const carryOut = zidureCommands[command];
  if (!carryOut) throw new Error(`there is no --${command}`);
  // In one process, the command would wait for a commit that waits for it.
  if (typeof relay !== "string") await relay.zidure.store.onDisk();
  const folder = typeof relay === "string" ? relay : relay.zidure.folder;
  if (command.endsWith("-mark")) await zidureLists(folder);
  return [await carryOut(folder, what, { note: "", credit: "", ...named })].flat().join("\n");
}

/** Opens Zidure Ads. The profile of this handle is a verified business with credit. */
export async function openAds(relay: TestRelay, handle: string, credit: number): Promise<void> {
  for (const part of ["ads", "broadcasts"]) await runsRelay(relay, "open", part);
  relay.zidure.store.run("UPDATE echoes SET verified = 'business' WHERE handle = ?", handle);
  await runsRelay(relay, "grant", handle, { credit: `${credit}` });
}

/** A post that is advertised already, in a topic. Gives the id of its booking. */
export async function advertised({ zidure }: TestRelay, echo: string, post: string): Promise<string> {
  const now = Math.floor(zidure.now / 1000);
  zidure.store.run(
    `INSERT INTO broadcasts (id, echo, post, kind, ctx, starts, ends, ceiling, status)
      VALUES ('bread', ?, ?, 'topic', 'food', ?, ?, 1000, 'live')`,
    echo,
    post,
    now - 1,
    now + 86_400,
  );
  await zidure.store.onDisk();
  return "bread";
}

/** What a browser does that has the page of Zidure Ads open, and shows its code. */
export async function adsBrowser(relay: { readonly url: string }) {
  const headers = { "content-type": "application/json", "x-velmura-business": "" };
  async function ask(route: string, body?: Fields) {
    const [method = "", path = ""] = route.split(" ");
    const sent = { method, headers, ...(body && { body: JSON.stringify(body) }) };
    const response = await fetch(`${relay.url}/api/business${path}`, sent);
    return { status: response.status, body: await response.json() };
  }
  const { code, secret } = (await ask("POST /code")).body;
  headers["x-velmura-business"] = secret;
  return { ask, code: code as string };
}
