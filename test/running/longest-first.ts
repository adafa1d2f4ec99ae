import { readFileSync } from "node:fs";
import { BaseSequencer, type TestSpecification } from "vitest/node";

/**
 * Files that open windows, or give a test more than the usual time, take longest. Begun last, one of them would keep the run
 * going while all other cores idle.
 */
export class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const sorted = await super.sort(files);
    const long = sorted.filter(({ moduleId }) =>
      /\/(window|at-home)\.ts"|\btimeout\b/.test(readFileSync(moduleId, "utf8")),
    );
    return [...new Set([...long, ...sorted])];
  }
}
