import { Family } from "./family.ts";

/** Where the user is, and where links, notices and shared things ask to lead. */
export class Navigation extends Family {}
