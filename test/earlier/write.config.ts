/*
 * Runs `write.ts` alone, with everything else as in the usual config.
 */
import config from "../../vitest.config.ts";

export default { ...config, test: { ...config.test, include: ["test/earlier/write.ts"] } };
