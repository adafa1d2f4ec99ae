import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { isAbsolute, relative, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { parseArgs } from "node:util";
import { type Build, usualRelay } from "#build";
import { isThisComputer } from "#net/address.ts";
import { dataHome, usualFolder } from "#platform/node/files/data-home.ts";
import type { Opening } from "./window.ts";

export const usage = `npm start -- [options] [link | files]

  link           opens an invite: velmura://…
  files          are offered for sending
  --no-open      print the address in place of opening a window
  --background   open no window before one is asked for, as by a tap on a notice. Ends at once unless Background delivery
                 is allowed in the settings
  --relay URL    make new accounts at this relay from now on, such as https://relay.example.org, and ask those that are
                 elsewhere whether they go along. ${usualRelay} is the one that comes with Velmura
  --data DIR     keep everything in this folder, so that two people can share a computer`;

export function readOptions(args: string[]) {
  const { values, positionals } = parse(args);
  // Whoever opens something wants to see what comes of it.
  const waits = values.background && positionals.length === 0;
  const opening: Opening = values["no-open"] ? "never" : waits ? "asked" : "now";
  return {
    opening,
    /** This start goes on where the last one ended, as after an update. */
    restarted: values.restarted,
    relay: values.relay === undefined ? undefined : readRelay(values.relay),
    // Not every shell knows the user's home by that sign, and none does in "--data=~/second".
    folder: values.data === undefined ? usualFolder : ownFolder(values.data.replace(/^~(?=[\\/])/, homedir)),
    dev: values.dev,
    /** How the build of a test differs. */
    testing: values.testing === undefined ? {} : readTestBuild(values.testing),
    help: values.help,
    ...readOpened(positionals),
  };
}

function parse(args: string[]) {
  return parseArgs({
    args,
    allowPositionals: true,
    tokens: true,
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
}

/**
 * Any web page can have the system open a link, and Windows takes what follows a quotation mark in one for further
 * arguments. So beside a link, no file counts.
 */
function readOpened(opened: string[]): { link: string | undefined; files: string[] } {
  const link = opened.find((text) => /^(velmura|https?):/i.test(text));
  return { link, files: link ? [] : opened.map(pathOf) };
}

/** Of a file or folder, which a file manager may name by an address. */
function pathOf(text: string): string {
  // npm changes to the program's own folder, and keeps the user's in this variable.
  const path = /^file:/i.test(text) ? fileURLToPath(text) : resolve(process.env.INIT_CWD ?? "", text);
  if (!existsSync(path)) throw new Error(`${text} is no link, no file, and no option either`);
  return path;
}

/** What to start with when a start with `args` is to go on after a restart. `launcher` is the one that has named itself. */
export function optionsToGoOn(args: string[], hasWindow: boolean, launcher: string | undefined): string[] {
  const ended = parse(args).tokens.flatMap((token) => {
    if (token.kind !== "option") return [token.index];
    // The relay is kept, and would count as named once more.
    if (!["background", "restarted", "relay"].includes(token.name)) return [];
    return token.inlineValue === false ? [token.index, token.index + 1] : [token.index];
  });
  const lasting = args.filter((_, at) => !ended.includes(at));
  if (hasWindow) return lasting;
  return [...lasting, ...(launcher ? ["--background", "--restarted"] : ["--no-open"])];
}

/** Windows lets other users read and change what lies outside the user's own folders, whatever a program asks for. */
function ownFolder(path: string): string {
  const folder = resolve(path);
  const isIn = (home: string) => {
    const way = relative(home, folder);
    return !way.startsWith("..") && !isAbsolute(way);
  };
  if (process.platform !== "win32" || [homedir(), dataHome()].some(isIn)) return folder;
  throw new Error(`others who use this computer could read ${folder}. Choose a folder in ${homedir()}`);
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
