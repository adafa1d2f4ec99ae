/*
 * Takes the main configuration, but runs only the scripts named here.
 */
import config from "../../vitest.config.ts";

export default { ...config, test: { ...config.test, include: ["scripts/pictures/{readme,look}.ts"] } };
