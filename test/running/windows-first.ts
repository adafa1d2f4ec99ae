import { readFileSync } from "node:fs";
import { BaseSequencer, type TestSpecification } from "vitest/node";

/** Files that open windows take longest. Begun last, one of them would keep the run going while all other cores idle. */
export class WindowsFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const sorted = await super.sort(files);
    const windows = sorted.filter(({ moduleId }) =>
      /\/(window|at-home)\.ts"/.test(readFileSync(moduleId, "utf8")),
    );
    return [...new Set([...windows, ...sorted])];
  }
}
