import { cpSync } from "node:fs";
import { expect, test } from "vitest";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { minutes, seconds } from "#test/clock.ts";
import { friends, say, storedAt } from "#test/friends.ts";
import { idOf } from "#test/letters.ts";
import { linked } from "#test/linked.ts";
import type { Phone } from "#test/phone.ts";
