/*
 * Gives the same `app` to each part of the help as the object is made. Field initialisers run
 * after the constructor of `Door`, so `app` has to be set by then.
 */
import { Door } from "#core/family.ts";
import { Assistant } from "./assistant/assistant.ts";
import { Overlay } from "./assistant/overlay.ts";
import { BoardPass } from "./board/board-pass.ts";
import { BoardPosts } from "./board/board-posts.ts";
import { VerifyCodes } from "./board/verify-codes.ts";

/** The ways in which a user gets help. */
export class Help extends Door {
  readonly assistant = new Assistant(this.app);
  readonly overlay = new Overlay(this.app);
  readonly pass = new BoardPass(this.app);
  readonly posts = new BoardPosts(this.app);
  readonly codes = new VerifyCodes(this.app);
}
