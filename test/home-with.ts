/*
 * Sets up a folder with shell scripts in place of the system's programs, and a desktop that works
 * within it. Each script appends its name and arguments to the one file `told`, then prints its
 * answer if there is one. `commands` takes that file apart again.
 */
import { chmod, mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { Desktop } from "#platform/node/desktop/desktop.ts";
import type { System } from "#platform/node/systems/system.ts";
import { emptyFolder } from "./folder.ts";

/** A home on any system, whose programs write down what they are told. `answer` is what one of them prints. */
export async function homeWith(system: System, programs: string[]) {
  const home = await emptyFolder();
  const told = join(home, "told");
  await mkdir(join(home, "bin"));
  const answer = (name: string, text: string) => writeFile(join(home, `${name}.answer`), text);
  for (const name of programs) {
    const path = join(home, "bin", name);
    await writeFile(
      path,
      `#!/bin/sh
for word in "\${0##*/}" "$@"; do printf '%s\\037' "$word" >> "${told}"; done
case "\${0##*/}" in powershell) /bin/cat >> "${told}" ;; esac
printf '\\036' >> "${told}"
/bin/cat "${home}/\${0##*/}.answer" 2>/dev/null || exit 0
`,
    );
    // Without the right to execute, the scripts could not be started by name.
    await chmod(path, 0o755);
  }
  // A call `open a b` is stored as open, a and b, each followed by \x1f, then \x1e, and comes back
  // as ["open", "a", "b"]. The piece after the last \x1e gives a final empty list, and empty
  // arguments are dropped. It rejects as long as no program has run.
  const commands = async () =>
    (await readFile(told, "utf8")).split("\x1e").map((line) => line.split("\x1f").filter(Boolean));
  // A path is taken from the home, and a file that can't be read gives undefined.
  const read = (path: string) => readFile(join(home, path), "utf8").catch(() => undefined);
  const desktop = Desktop.within(home, system);
  return { home, desktop, answer, commands, read };
}
