import { expect, test } from "vitest";
import { phones } from "#test/phone.ts";

const ChatPage = () => null;
const InfoSheet = () => null;

test("the log tells where the user went", async () => {
  const [phone] = await phones(1);
  const { pages } = phone.app;
  const { id: chat } = pages.open(ChatPage, {});
  pages.open(InfoSheet, {}, { over: true });
  pages.back();
  const { id: lockSheet } = pages.open(InfoSheet, {}, { layer: "lock" });
  pages.close(chat);
  pages.close(lockSheet);
  const moves = phone.log
    .filter((line) => line.includes("[ui]"))
    .map((line) => line.replace(/.*\[ui\] /, ""));
  expect(moves).toEqual([
    'open  {"s":"ChatPage","from":"main"}',
    'open  {"s":"InfoSheet","from":"ChatPage"}',
    'close  {"s":"InfoSheet","to":"ChatPage"}',
    'open  {"s":"InfoSheet","from":"lock"}',
    'close  {"s":"ChatPage","to":"main"}',
    'close  {"s":"InfoSheet","to":"lock"}',
  ]);
});
