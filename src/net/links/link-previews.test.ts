/*
 * Fetches link previews from a small web server of the test and checks what is kept, refused or
 * given up. `web` builds a phone whose dialler knows that server and whose picture functions are
 * replaced, so that most tests need no real scaling. Time passes by the phone's clock, which the
 * tests push on by hand. The last test opens a real window instead, because there the browser
 * itself has to cut and scale the picture.
 */
import type { RequestListener } from "node:http";
import { expect, test } from "vitest";
import { seconds } from "#test/clock.ts";
import { phones } from "#test/phone.ts";
import { png } from "#test/pictures.ts";
import { serve, servePublic } from "#test/servers/server.ts";
import { openWindow } from "#test/window.ts";

/** A phone that finds the web of the test at its public name. */
async function web(answer: RequestListener) {
  const { url, dialler } = await servePublic(answer, "web.velmura.invalid");
  const pictures = {
    // The larger one comes out too heavy.
    thumbnail: async (_: Uint8Array, size: number) =>
      size === 144 ? new Uint8Array(65_537) : png(size, size),
    // The functions that reject would cost the preview its picture if the fetcher came to use
    // them, and the test would show it.
    cropped: () => Promise.reject(new Error("not needed here")),
    painted: () => Promise.reject(new Error("not needed here")),
    fromHeic: () => Promise.reject(new Error("not needed here")),
    frames: async () => [],
    gif: async () => undefined,
    scaled: () => Promise.reject(new Error("not needed here")),
  };
  // Only `pictures` is replaced; requests take the phone's own way, with `dialler` telling where
  // the public name leads.
  const [phone] = await phones(1, { build: { dialler }, parts: { pictures } });
  return { phone, url, preview: (path = "") => phone.program.linkPreviewFetcher.fetch(url + path) };
}

test("a preview shows what the page says, from wherever it was sent on to", async () => {
  const { preview, url } = await web((request, response) => {
    const path = request.url ?? "";
    // "/moved4" gives 4. Other paths give NaN, which isn't above 0, so they fall through to the
    // branches below, as does "/moved0".
    const left = Number(/^\/moved(\d)/.exec(path)?.[1]);
    // The location is relative, so "moved3" has to be resolved against "/moved4" by whoever
    // follows it.
    if (left > 0) response.writeHead(302, { location: `moved${left - 1}` }).end();
    else if (path === "/picture") response.end(png(300, 200));
    else if (path === "/bomb") response.end(png(14_000, 14_000));
    else if (path === "/huge") response.end(Buffer.alloc(3_145_729));
    else if (path === "/gone") response.writeHead(404).end("<title>Gone</title>");
    else {
      // "/long" names a picture one byte over the limit of 3,145,728, and "/mined" one of 196
      // million pixels. Other paths get the good picture.
      const picture = { "/long": "/huge", "/mined": "/bomb" }[path] ?? "picture";
      response.write(
        `<title>${request.headers["user-agent"]}</title><meta property="og:image" content="${picture}">`,
      );
      // A million bytes go beyond the 524,288 that are read of a page. The title written before
      // them must survive the cut.
      response.end(
        path === "/long"
          ? Buffer.alloc(1_000_000)
          : `<meta name="description" content="${"a  ".repeat(300)}">`,
      );
    }
  });
  // The page repeats the user agent as its title, so this also checks the header that was sent.
  const title = expect.stringMatching(/^Mozilla.*Velmura$/);
  // Runs of spaces shrink to one, and the description is clipped to 220 characters: 109 times "a
  // ", then "a" and "…". The image is the one of 96, as that of 144 was too heavy.
  expect(await preview("/moved4")).toEqual({
    url: `${url}/moved4`,
    host: "web.velmura.invalid",
    title,
    description: `${"a ".repeat(109)}a…`,
    image: png(96, 96),
  });
  expect(await preview("/long")).toMatchObject({ title, description: "", image: undefined });
  expect(await preview("/mined")).toMatchObject({ title, image: undefined });
  // "/moved5" would need a sixth request, and five are the most. "/gone" has a title, but its
  // status of 404 rules it out.
  expect([await preview("/moved5"), await preview("/gone")]).toEqual([undefined, undefined]);
});

test("a page may be slow, but not for ever", async () => {
  const { phone, preview } = await web((request, response) => {
    // The path tells the timing: "/4/4/5" waits 4 s for the title, then sends five drops 4 s
    // apart.
    const [first, second, drops] = (request.url?.match(/\d+/g) ?? []).map(Number) as [number, number, number];
    const write = async () => {
      await phone.clock.sleep(seconds(first));
      response.write("<title>Slow</title>");
      for (let count = 0; count < drops; count++) {
        await phone.clock.sleep(seconds(second));
        response.write(".");
      }
      response.end();
    };
    // Not awaited: it sleeps by the phone's clock, which moves only once the test skips ahead.
    write();
  });
  // The first takes 24 s, with no pause above 5 s. The second begins too late, the third pauses
  // for 6 s, and the last keeps its pace but runs past 30 s. The last two lose a title that had
  // already arrived.
  for (const [path, title] of [
    ["/4/4/5", "Slow"],
    ["/6/0/0", undefined],
    ["/0/6/1", undefined],
    ["/0/4/100", undefined],
  ] as const) {
    const found = preview(path);
    // One second more than a whole preview may take, so that even the endless page is decided.
    await phone.clock.skip(seconds(31));
    expect((await found)?.title, path).toBe(title);
  }
});

test("neither a page nor a server can make this computer look into its own network", async () => {
  // Counts the requests that get through to the inner server. An undefined preview alone could
  // also come from some other failure.
  let asked = 0;
  const own = await serve((_, response) => {
    asked++;
    response.end("<title>The printer</title>");
  });
  const { port } = new URL(own.url);
  // Four ways to write this computer: as IPv4, by name, as IPv4 within IPv6, and as the
  // unspecified address.
  const inside = ["127.0.0.1", "localhost", "[::ffff:127.0.0.1]", "0.0.0.0"].map(
    (host) => `http://${host}:${port}/`,
  );
  const { phone, preview } = await web((request, response) => {
    // The last character of the path picks the target, so "/moved2" and "/page2" both lead to the
    // third address.
    const target = inside[Number(request.url?.at(-1))] ?? "";
    if (request.url?.startsWith("/moved")) response.writeHead(307, { location: target }).end();
    else response.end(`<title>Page</title><meta property="og:image" content="${target}">`);
  });
  for (const [index, url] of inside.entries()) {
    // The same address is tried as the link itself, as the target of a redirect and as the page's
    // picture. In the last case the page is public, so its title stays.
    expect(await phone.program.linkPreviewFetcher.fetch(url)).toBeUndefined();
    expect(await preview(`/moved${index}`)).toBeUndefined();
    expect(await preview(`/page${index}`)).toMatchObject({ title: "Page", image: undefined });
  }
  expect(asked).toBe(0);
});

test("in a window, a preview has the middle of the page's picture", { timeout: 120_000 }, async () => {
  // Filled in later, once the window has drawn it; the server reads the variable anew at each
  // request.
  let picture = new Uint8Array();
  const { url, dialler } = await servePublic((request, response) => {
    response.end(request.url === "/picture" ? picture : '<meta property="og:image" content="/picture">');
  });
  const { page } = await openWindow("/", { dialler });
  await page.waitForFunction(() => window.velmura);
  const flag = await page.evaluate(async () => {
    // Three stripes of 100 by 100. The middle square is lime throughout, while a picture squeezed
    // as a whole would show red and blue at its sides.
    const canvas = new OffscreenCanvas(300, 100);
    const brush = canvas.getContext("2d") as OffscreenCanvasRenderingContext2D;
    for (const [third, colour] of ["red", "lime", "blue"].entries()) {
      brush.fillStyle = colour;
      brush.fillRect(third * 100, 0, 100, 100);
    }
    // A plain array, since `evaluate` hands results over in serialised form, where a `Uint8Array`
    // wouldn't stay one.
    return [...new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer())];
  });
  picture = new Uint8Array(flag);
  const seen = await page.evaluate(async (url) => {
    const preview = await window.velmura?.linkPreviewFetcher.fetch(url);
    const shown = await createImageBitmap(new Blob([preview?.image as BlobPart], { type: "image/png" }));
    const brush = new OffscreenCanvas(144, 144).getContext("2d") as OffscreenCanvasRenderingContext2D;
    brush.drawImage(shown, 0, 0);
    const colourAt = (x: number, y: number) => [...brush.getImageData(x, y, 1, 1).data].join();
    // Bytes 1 to 3 of a PNG file spell "PNG"; as a string they read "80,78,71".
    return [
      String(preview?.image?.slice(1, 4)),
      shown.width,
      shown.height,
      colourAt(3, 3),
      colourAt(140, 140),
    ];
  }, url);
  expect(seen).toEqual([[...Buffer.from("PNG")].join(), 144, 144, "0,255,0,255", "0,255,0,255"]);
});
