import { join, resolve } from "node:path";
import { parseArgs } from "node:util";
import type { Build } from "#build";
import { dataHome } from "#platform/node/files/data-home.ts";

export const usage = `npm start -- [options] [link]

  link           opens an invite: velmura://…
  --no-open      print the address in place of opening a window
  --relay URL    use this relay
  --data DIR     keep everything in this folder, so that two people can share a computer`;

export function readOptions(args: string[]) {
  const { values, positionals } = parseArgs({
    args,
    allowPositionals: true,
    options: {
      "no-open": { type: "boolean", default: false },
      relay: { type: "string" },
      data: { type: "string" },
      dev: { type: "boolean", default: false },
      testing: { type: "string" },
      help: { type: "boolean", default: false },
    },
  });
  const [link] = positionals;
  if (link && !URL.canParse(link)) throw new Error(`${link} is no link, and no option either`);
  return {
    open: !values["no-open"],
    relay: values.relay,
    folder: resolve(values.data ?? join(dataHome(), "velmura")),
    dev: values.dev,
    /** How the build of a test differs. */
    testing: values.testing === undefined ? {} : readTestBuild(values.testing),
    help: values.help,
    link,
  };
}

function readTestBuild(changes: string): Partial<Build> {
  return { stunHosts: [], prompts: false, ...JSON.parse(changes), testing: true };
}
