import { join, resolve } from "node:path";
import { parseArgs } from "node:util";
import { type Build, build } from "#build";
import { isThisComputer } from "#net/address.ts";
import { dataHome } from "#platform/node/files/data-home.ts";
import type { Opening } from "./window.ts";

export const usage = `npm start -- [options] [link]

  link           opens an invite: velmura://…
  --no-open      print the address in place of opening a window
  --background   open no window before one is asked for, as by a tap on a notice. Ends at once unless Background delivery
                 is allowed in the settings
  --relay URL    use this relay from now on, such as https://relay.example.org. ${build.relay} leads back to
                 the one that comes with Velmura
  --data DIR     keep everything in this folder, so that two people can share a computer`;

export function readOptions(args: string[]) {
  const { values, positionals } = parseArgs({
    args,
    allowPositionals: true,
    options: {
      "no-open": { type: "boolean", default: false },
      background: { type: "boolean", default: false },
      restarted: { type: "boolean", default: false },
      relay: { type: "string" },
      data: { type: "string" },
      dev: { type: "boolean", default: false },
      testing: { type: "string" },
      help: { type: "boolean", default: false },
    },
  });
  const [link] = positionals;
  if (link && !URL.canParse(link)) throw new Error(`${link} is no link, and no option either`);
  // Whoever opens a link wants to see what it leads to.
  const waits = values.background && !link;
  const opening: Opening = values["no-open"] ? "never" : waits ? "asked" : "now";
  return {
    opening,
    /** This start goes on where the last one ended, as after an update. */
    restarted: values.restarted,
    relay: values.relay === undefined ? undefined : readRelay(values.relay),
    folder: resolve(values.data ?? join(dataHome(), "velmura")),
    dev: values.dev,
    /** How the build of a test differs. */
    testing: values.testing === undefined ? {} : readTestBuild(values.testing),
    help: values.help,
    link,
  };
}

/** What to start with when a start with `args` is to go on after a restart. `launcher` is the one that has named itself. */
export function optionsToGoOn(args: string[], hasWindow: boolean, launcher: string | undefined): string[] {
  const { link } = readOptions(args);
  const lasting = args.filter((arg) => ![link, "--background", "--restarted"].includes(arg));
  if (hasWindow) return lasting;
  return [...lasting, ...(launcher ? ["--background", "--restarted"] : ["--no-open"])];
}

/** Without the slash or the page that an address copied from a browser ends with. */
function readRelay(text: string): string {
  const url = URL.canParse(text) ? new URL(text) : undefined;
  const isSafe = url?.protocol === "https:" || (url?.protocol === "http:" && isThisComputer(url.hostname));
  if (!isSafe) throw new Error(`--relay takes an address such as https://relay.example.org, not ${text}`);
  return url.origin;
}

function readTestBuild(changes: string): Partial<Build> {
  return { stunHosts: [], prompts: false, ...JSON.parse(changes), testing: true };
}
