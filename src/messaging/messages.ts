import { Family } from "../app/family.ts";

/** What can be done with a message that is there: edit, react, pin, delete. */
export class Messages extends Family {}
