/*
 * Gives every part the same app object, through which they reach one another: a finished lookup,
 * for instance, tells `links` what it found and has `knocks` judge the hellos it still holds.
 */
import { Door } from "#core/family.ts";
import { AddressBook } from "./book/address-book.ts";
import { BookLinks } from "./book/book-links.ts";
import { FindableNumbers } from "./findable-numbers.ts";
import { Knocks } from "./knocks.ts";
import { Lookup } from "./lookup.ts";
import { NumberVerify } from "./verify/number-verify.ts";

/** All that has to do with phone numbers. */
export class Discovery extends Door {
  readonly findable = new FindableNumbers(this.app);
  readonly book = new AddressBook(this.app);
  readonly lookup = new Lookup(this.app);
  readonly knocks = new Knocks(this.app);
  readonly links = new BookLinks(this.app);
  readonly verify = new NumberVerify(this.app);
}
