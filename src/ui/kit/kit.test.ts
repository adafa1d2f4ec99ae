import { createRequire } from "node:module";
import { join } from "node:path";
import type { default as Axe, AxeResults } from "axe-core";
import { expect, test } from "vitest";
import { openWindow } from "../../../test/window.ts";
import { programFolder } from "../../platform/node/thread.ts";
import { appThemes } from "../palettes.ts";

declare const axe: typeof Axe;
const axePath = createRequire(import.meta.url).resolve("axe-core/axe.min.js");

test("the kit can be read and used by everyone in every theme", async () => {
  const { velmura, page } = await openWindow({ dev: true });
  // By then the window has been let in.
  await page.getByRole("main").waitFor();
  await page.goto(`${new URL(velmura.address).origin}/kit`);
  await page.getByRole("main").waitFor();
  await page.addScriptTag({ path: axePath });
  for (const { name } of appThemes) {
    for (const mode of ["light", "dark"]) {
      await page.getByRole("radio", { name, exact: true }).check();
      await page.getByRole("radio", { name: mode, exact: true }).check();
      await page.screenshot({ path: join(programFolder, `test-results/kit-${name}-${mode}.png`) });
      const { violations }: AxeResults = await page.evaluate(() => axe.run());
      const told = violations.flatMap(({ id, nodes }) =>
        nodes.map((node) => `${id}: ${node.failureSummary} ${node.html}`),
      );
      expect.soft(told, `${name}, ${mode}`).toEqual([]);
    }
  }
}, 120_000);
