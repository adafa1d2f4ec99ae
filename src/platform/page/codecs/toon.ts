/** What a canvas gives of a picture. */
export interface Pixels {
  readonly data: Uint8ClampedArray;
  readonly width: number;
  readonly height: number;
}

const ink = [20, 27, 12] as const;
const shade = [90, 127, 19] as const;
const colours = 12;

/** Makes a photo look drawn, in place: smooth areas in a few colours, with dark lines where one begins. */
export function toonify(pixels: Pixels): void {
  const { data, height, width } = pixels;
  const lines = edgesIn(pixels);
  smooth(pixels);
  smooth(pixels);
  for (let at = 0; at < data.length; at += 4) enliven(data, at);
  const palette = paletteOf(data);
  for (let y = 0; y < height; y++)
    for (let x = 0; x < width; x++) {
      const pixel = y * width + x;
      const at = pixel * 4;
      // Lines are two pixels thick, to the right and downwards.
      const isLine = lines[pixel] || (x > 0 && lines[pixel - 1]) || (y > 0 && lines[pixel - width]);
      put(data, at, isLine ? ink : shaded(palette[nearest(palette, data, at)] ?? ink));
    }
}

type Colour = readonly [red: number, green: number, blue: number];

function put(data: Uint8ClampedArray, at: number, [red, green, blue]: Colour): void {
  data[at] = red;
  data[at + 1] = green;
  data[at + 2] = blue;
}

const brightness = (red: number, green: number, blue: number) => 0.299 * red + 0.587 * green + 0.114 * blue;

/** Dark colours turn a little green. */
function shaded(colour: Colour): Colour {
  const light = brightness(...colour) / 255;
  if (light >= 0.45) return colour;
  const share = ((0.45 - light) / 0.45) * 0.35;
  return colour.map((one, channel) =>
    Math.round(one * (1 - share) + (shade[channel] ?? 0) * share),
  ) as unknown as Colour;
}

/** Where a pixel is darker than what lies around it. */
function edgesIn({ data, height, width }: Pixels): boolean[] {
  const grey = Float32Array.from({ length: width * height }, (_, pixel) =>
    brightness(data[pixel * 4] ?? 0, data[pixel * 4 + 1] ?? 0, data[pixel * 4 + 2] ?? 0),
  );
  const fine = blurred(grey, width, height, 1);
  const coarse = blurred(fine, width, height, 4);
  return Array.from(fine, (one, pixel) => one < (coarse[pixel] ?? 0) - 9);
}

/** A Gaussian blur, first along the rows and then along the columns. */
function blurred(plane: Float32Array, width: number, height: number, radius: number): Float32Array {
  const sigma = (radius * 2) / 3;
  const weights = Array.from({ length: 2 * radius + 1 }, (_, at) =>
    Math.exp(-((at - radius) ** 2) / (2 * sigma * sigma)),
  );
  const whole = weights.reduce((sum, one) => sum + one, 0);
  const along = (from: Float32Array, step: number, length: number, begin: (pixel: number) => number) =>
    from.map((_, pixel) => {
      const first = begin(pixel);
      const place = (pixel - first) / step;
      let sum = 0;
      for (let at = -radius; at <= radius; at++) {
        const near = Math.min(length - 1, Math.max(0, place + at));
        sum += (from[first + near * step] ?? 0) * (weights[at + radius] ?? 0);
      }
      return sum / whole;
    });
  const rows = along(plane, 1, width, (pixel) => pixel - (pixel % width));
  return along(rows, width, height, (pixel) => pixel % width);
}

const reach = 3;
const spread = Array.from({ length: (2 * reach + 1) ** 2 }, (_, at) => {
  const x = (at % 7) - reach;
  const y = Math.floor(at / 7) - reach;
  return Math.exp(-(x * x + y * y) / 11.52);
});
/** By how far the three channels of two colours lie apart. */
const alike = Float32Array.from({ length: 768 }, (_, apart) => Math.exp(-(apart * apart) / 1568));

/** Joins each pixel with those around it that have a similar colour, so that outlines stay. */
function smooth({ data, height, width }: Pixels): void {
  const from = data.slice();
  for (let y = 0; y < height; y++)
    for (let x = 0; x < width; x++) {
      const at = (y * width + x) * 4;
      const red = from[at] as number;
      const green = from[at + 1] as number;
      const blue = from[at + 2] as number;
      let sum = 0;
      let r = 0;
      let g = 0;
      let b = 0;
      for (let dy = Math.max(-reach, -y); dy <= Math.min(reach, height - 1 - y); dy++)
        for (let dx = Math.max(-reach, -x); dx <= Math.min(reach, width - 1 - x); dx++) {
          const near = at + (dy * width + dx) * 4;
          const nr = from[near] as number;
          const ng = from[near + 1] as number;
          const nb = from[near + 2] as number;
          const apart = Math.abs(nr - red) + Math.abs(ng - green) + Math.abs(nb - blue);
          const weight = (spread[(dy + reach) * 7 + dx + reach] as number) * (alike[apart] as number);
          sum += weight;
          r += nr * weight;
          g += ng * weight;
          b += nb * weight;
        }
      put(data, at, [r / sum, g / sum, b / sum]);
    }
}

/** More saturation, and a little more contrast. */
function enliven(data: Uint8ClampedArray, at: number): void {
  const rgb = [data[at] as number, data[at + 1] as number, data[at + 2] as number];
  const most = Math.max(...rgb);
  const least = Math.min(...rgb);
  const saturation = most > 0 ? (most - least) / most : 0;
  const factor = saturation > 0 ? Math.min(1.3, 1 / saturation) : 1;
  const [red = 0, green = 0, blue = 0] = rgb.map(
    (one) => (most - (most - one) * factor - 127.5) * 1.06 + 127.5,
  );
  put(data, at, [red, green, blue]);
}

/**
 * A few colours that stand for all, as a neural network learns them: the nearest one moves towards each pixel that it is
 * shown. One that wins too often is held back, so that rare colours get their own. (NeuQuant)
 */
function paletteOf(data: Uint8ClampedArray): Colour[] {
  const network = Array.from({ length: colours }, (_, index) => {
    const grey = (255 * index) / colours;
    return { colour: [grey, grey, grey] as [number, number, number], share: 1 / colours, bias: 0 };
  });
  const pixels = data.length >> 2;
  // Steps that share no factor with the number of pixels visit all of them, in no visible order.
  const step = [499, 491, 487, 503].find((prime) => pixels % prime !== 0) ?? 1;
  const samples = Math.max(colours, Math.ceil(pixels / 10));
  const cycle = Math.max(1, Math.floor(samples / 100));
  let rate = 1;
  for (let sample = 0, pixel = 0; sample < samples; sample++, pixel = (pixel + step) % pixels) {
    const at = pixel * 4;
    const apart = ({ colour }: (typeof network)[number]) =>
      colour.reduce((sum, one, channel) => sum + Math.abs(one - (data[at + channel] as number)), 0);
    let winner = network[0] as (typeof network)[number];
    let learner = network[0] as (typeof network)[number];
    let closest = Infinity;
    let best = Infinity;
    for (const neuron of network) {
      const distance = apart(neuron);
      if (distance < closest) {
        closest = distance;
        winner = neuron;
      }
      if (distance - neuron.bias < best) {
        best = distance - neuron.bias;
        learner = neuron;
      }
      neuron.bias += neuron.share;
      neuron.share -= neuron.share / 1024;
    }
    winner.share += 1 / 1024;
    winner.bias -= 1;
    for (const channel of [0, 1, 2] as const)
      learner.colour[channel] += rate * ((data[at + channel] as number) - learner.colour[channel]);
    if (sample % cycle === cycle - 1) rate -= rate / 33;
  }
  return network.map(({ colour }) => colour.map(Math.round) as unknown as Colour);
}

function nearest(palette: readonly Colour[], data: Uint8ClampedArray, at: number): number {
  let best = 0;
  let least = Infinity;
  for (const [index, colour] of palette.entries()) {
    let apart = 0;
    for (let channel = 0; channel < 3; channel++)
      apart += ((colour[channel] ?? 0) - (data[at + channel] as number)) ** 2;
    if (apart < least) {
      best = index;
      least = apart;
    }
  }
  return best;
}
