/*
 * Checks which links `Links` finds in a text and in what form it returns them, then that a very
 * long text doesn't slow it down unduly.
 */
import { expect, test } from "vitest";
import { build } from "#build";
import { Links, withScheme } from "./links.ts";

/**
 * The own domain is set here, so that the cases don't depend on the build.
 */
const links = new Links({ hosts: { ...build.hosts, web: "velmura.example" } });

test("links are found as people write them", () => {
  // Closing punctuation goes, repeats count once, and a host without a dot is no link. The own
  // domain is found without a scheme, but not within an address of mail or a longer name.
  const cases: [text: string, urls: string[]][] = [
    ["(see www.a.org).", ["https://www.a.org"]],
    ['HTTPS://A.org/Ä?x=1#y, "http://b.org/"', ["https://a.org/%C3%84?x=1#y", "http://b.org/"]],
    ["a.org twice: http://a.org http://a.org", ["http://a.org"]],
    ["http://intranet/x then http://a.org", ["http://a.org"]],
    ["eve@velmura.example, myvelmura.example, velmura.example-x", []],
    [
      "go to eu.velmura.example/p/1! or Velmura.example",
      ["https://eu.velmura.example/p/1", "https://velmura.example"],
    ],
    ["https://a.org?q=(1)", ["https://a.org?q=(1"]],
    ["http://", []],
  ];
  for (const [text, urls] of cases) expect(links.allUrls(text), text).toEqual(urls);
  expect(links.firstUrl("http://intranet/x then http://a.org")).toBeUndefined();
  expect(links.firstUrl("www.a.org")).toBe("https://www.a.org");
  expect([withScheme("Http://a"), withScheme("a")]).toEqual(["Http://a", "https://a"]);
});

test("no text takes long", () => {
  const long = 200_000;
  const begin = performance.now();
  // Each part is repeated to about 200,000 characters, once inside a link and once after a space,
  // to strain both the pattern and the stripping of the end.
  for (const part of [")", "a.", "a-", "www.", "http://a."])
    links.allUrls(`http://a.org/${part.repeat(long / part.length)}x ${part.repeat(long / part.length)}`);
  // Minutes, if the time grew with the square of the length.
  expect(performance.now() - begin).toBeLessThan(10_000);
});
