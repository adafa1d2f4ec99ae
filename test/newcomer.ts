import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect } from "vitest";
import { programFolder } from "#platform/node/threads/thread.ts";
import { pressSingly } from "./window.ts";

const newcomersPin = "314159";

/** Somebody before a window, with nothing but a mouse and a keyboard. What they see stays in test-results. */
export class Newcomer {
  constructor(
    readonly page: Page,
    private readonly name: string,
  ) {}

  async picture(step: string): Promise<void> {
    const path = join(programFolder, `test-results/${this.name}-${step}.png`);
    await this.page.screenshot({ path, animations: "disabled" });
  }

  sees(heading: string): Promise<void> {
    return this.page.getByRole("heading", { name: heading, exact: true }).waitFor();
  }

  tap(name: string): Promise<void> {
    return this.page.getByRole("button", { name, exact: true }).click();
  }

  /** Takes the quickest way from the terms to the chats, and gives the :Handle. */
  async join(): Promise<string> {
    await this.picture("1-terms");
    await this.tap("Accept & Continue");
    const told = await this.page.getByText("Your :Handle is").textContent();
    await this.picture("2-tour");
    await this.tap("Skip");
    await this.choosePin();
    return /is :(\w+)/.exec(told ?? "")?.[1] ?? "";
  }

  async choosePin(): Promise<void> {
    await this.sees("Choose your Velmura PIN");
    await this.picture("3-pin");
    // The keys reach the pad also after a click beside it.
    await this.page.mouse.click(5, 5);
    await this.page.keyboard.type(newcomersPin);
    await this.sees("Enter it again");
    await this.page.keyboard.type(newcomersPin);
    await this.sees("Velmura");
  }

  /** Where a new computer asks for it. */
  async typePin(): Promise<void> {
    await this.page.getByTestId("pin-field").and(this.page.locator(":focus")).waitFor();
    await this.page.keyboard.type(newcomersPin);
  }

  /** Gives the link by which others can add them. */
  async shareInvite(): Promise<string> {
    await this.#openInvites();
    await this.tap("Share invite");
    const copied = () => this.page.evaluate(() => navigator.clipboard.readText());
    await expect.poll(copied, { timeout: 60_000 }).toContain("://");
    await this.picture("5-invite");
    await this.page.keyboard.press("Escape");
    return copied();
  }

  /** Adds whoever has shared this invite. */
  async add(invite: string): Promise<void> {
    await this.#openInvites();
    await this.page.getByPlaceholder("Paste their invite link").click();
    await this.page.keyboard.insertText(invite);
    await this.picture("5-invite");
    // The first leads to the label, which may stay empty.
    await pressSingly(this.page, "Enter");
    await this.page.keyboard.press("Enter");
  }

  async write(text: string): Promise<void> {
    await this.page.getByRole("textbox", { name: "Message" }).and(this.page.locator(":focus")).waitFor();
    await this.page.keyboard.type(text);
    await this.page.keyboard.press("Enter");
  }

  async #openInvites(): Promise<void> {
    await this.page.getByTestId("chats-compose-fab").click();
    await this.page.getByRole("button", { name: "Add :Handle" }).click();
    await this.sees("Connect with a :Handle");
  }
}
