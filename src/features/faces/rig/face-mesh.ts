import type { Point } from "./face-rig.ts";
import { triangles } from "./living-face.ts";

/** A photo that is stretched between the points of a face. */
export interface MeshDrawing {
  readonly image: ImageBitmap;
  /** Where the points lie on the photo, whose side is `edge`. */
  readonly from: readonly Point[];
  readonly edge: number;
  /** Where they lie in the drawing, in pixels from its top left. */
  readonly to: readonly Point[];
  readonly width: number;
  readonly height: number;
  /** Red, green, blue and how strong it is, from 0 to 1: a soft light on the photo. */
  readonly tint: Tint | undefined;
}

export type Tint = readonly [red: number, green: number, blue: number, strength: number];

/** The most photos that stay with the graphics card. */
const mostTextures = 16;

const corners = `
attribute vec2 place;
attribute vec2 source;
varying vec2 at;
void main() {
  at = source;
  gl_Position = vec4(place, 0.0, 1.0);
}`;

const colours = `
precision mediump float;
uniform sampler2D photo;
uniform vec4 tint;
varying vec2 at;
vec3 softLight(vec3 below, vec3 above) {
  vec3 d = mix(sqrt(below), ((16.0 * below - 12.0) * below + 4.0) * below, step(below, vec3(0.25)));
  vec3 darker = below - (1.0 - 2.0 * above) * below * (1.0 - below);
  vec3 lighter = below + (2.0 * above - 1.0) * (d - below);
  return mix(lighter, darker, step(above, vec3(0.5)));
}
void main() {
  vec4 found = texture2D(photo, at);
  vec3 colour = found.a > 0.0 ? min(found.rgb / found.a, 1.0) : vec3(0.0);
  gl_FragColor = vec4(mix(colour, softLight(colour, tint.rgb), tint.a) * found.a, found.a);
}`;

interface Card {
  readonly canvas: OffscreenCanvas;
  readonly gl: WebGLRenderingContext;
  readonly tint: WebGLUniformLocation | null;
  /** The one that was used last stands last. */
  readonly textures: Map<ImageBitmap, WebGLTexture>;
}

/** Draws all faces of the window, since a page gets only some 16 contexts of the graphics card. */
export class FaceMesh {
  #card: Card | undefined;
  #isMissing = false;

  /** The drawing lies at the top left of what this gives, until the next one. Nothing where there is no such card. */
  draw({ edge, from, height, image, tint, to, width }: MeshDrawing): OffscreenCanvas | undefined {
    if (this.#card?.gl.isContextLost()) this.#card = undefined;
    this.#card ??= this.#isMissing ? undefined : start();
    this.#isMissing = !this.#card;
    if (!this.#card) return undefined;
    const { canvas, gl } = this.#card;
    if (canvas.width < width) canvas.width = width;
    if (canvas.height < height) canvas.height = height;
    gl.viewport(0, canvas.height - height, width, height);
    gl.clear(gl.COLOR_BUFFER_BIT);
    bindPhoto(this.#card, image);
    gl.uniform4fv(this.#card.tint, tint ?? [0, 0, 0, 0]);
    const vertices = new Float32Array(to.length * 4);
    for (const [index, { x, y }] of to.entries()) {
      const source = from[index] ?? { x: 0, y: 0 };
      vertices.set([(2 * x) / width - 1, 1 - (2 * y) / height, source.x / edge, source.y / edge], index * 4);
    }
    gl.bufferData(gl.ARRAY_BUFFER, vertices, gl.DYNAMIC_DRAW);
    gl.drawElements(gl.TRIANGLES, triangles.length, gl.UNSIGNED_SHORT, 0);
    return canvas;
  }

  /** Faces are private, so none stays with the card behind the lock. */
  forget(): void {
    for (const texture of this.#card?.textures.values() ?? []) this.#card?.gl.deleteTexture(texture);
    this.#card?.textures.clear();
  }
}

function start(): Card | undefined {
  const canvas = new OffscreenCanvas(1, 1);
  const gl = canvas.getContext("webgl", { premultipliedAlpha: true });
  const program = gl?.createProgram();
  if (!gl || !program) return undefined;
  for (const [kind, source] of [
    [gl.VERTEX_SHADER, corners],
    [gl.FRAGMENT_SHADER, colours],
  ] as const) {
    const shader = gl.createShader(kind);
    if (!shader) return undefined;
    gl.shaderSource(shader, source);
    gl.compileShader(shader);
    gl.attachShader(program, shader);
  }
  gl.linkProgram(program);
  if (!gl.getProgramParameter(program, gl.LINK_STATUS)) return undefined;
  // biome-ignore lint/correctness/useHookAtTopLevel: the graphics card has no hooks
  gl.useProgram(program);
  gl.enable(gl.BLEND);
  gl.blendFunc(gl.ONE, gl.ONE_MINUS_SRC_ALPHA);
  gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer());
  gl.bindBuffer(gl.ELEMENT_ARRAY_BUFFER, gl.createBuffer());
  gl.bufferData(gl.ELEMENT_ARRAY_BUFFER, triangles, gl.STATIC_DRAW);
  for (const [index, name] of ["place", "source"].entries()) {
    const attribute = gl.getAttribLocation(program, name);
    gl.enableVertexAttribArray(attribute);
    gl.vertexAttribPointer(attribute, 2, gl.FLOAT, false, 16, index * 8);
  }
  return { canvas, gl, tint: gl.getUniformLocation(program, "tint"), textures: new Map() };
}

function bindPhoto({ gl, textures }: Card, image: ImageBitmap): void {
  const known = textures.get(image);
  const texture = known ?? gl.createTexture();
  gl.bindTexture(gl.TEXTURE_2D, texture);
  textures.delete(image);
  if (texture) textures.set(image, texture);
  if (known) return;
  gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, gl.RGBA, gl.UNSIGNED_BYTE, image);
  for (const side of [gl.TEXTURE_WRAP_S, gl.TEXTURE_WRAP_T])
    gl.texParameteri(gl.TEXTURE_2D, side, gl.CLAMP_TO_EDGE);
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, gl.LINEAR);
  const [oldest] = textures;
  if (!oldest || textures.size <= mostTextures) return;
  textures.delete(oldest[0]);
  gl.deleteTexture(oldest[1]);
}
