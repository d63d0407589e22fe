import { crc32, deflateSync } from 'node:zlib';

type Colour = readonly [red: number, green: number, blue: number];

/** A PNG file whose pixels come from a function. */
function png(width: number, height: number, colourAt: (x: number, y: number) => Colour): Buffer {
  const rows = Buffer.alloc(height * (1 + width * 3));
  for (let y = 0, at = 0; y < height; y += 1) {
    at += 1; // each row begins with its filter: none
    for (let x = 0; x < width; x += 1) {
      for (const part of colourAt(x, y)) rows[at++] = part;
    }
  }
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  header.set([8, 2], 8); // 8 bits for each of red, green and blue
  const start = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
  return Buffer.concat([start, chunk('IHDR', header), chunk('IDAT', deflateSync(rows)), chunk('IEND', Buffer.alloc(0))]);
}

function chunk(type: string, content: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(type), content]);
  const frame = Buffer.alloc(8);
  frame.writeUInt32BE(content.length, 0);
  frame.writeUInt32BE(crc32(body), 4);
  return Buffer.concat([frame.subarray(0, 4), body, frame.subarray(4)]);
}

const mix = (back: Colour, front: Colour, share: number): Colour => {
  const part = (at: 0 | 1 | 2) => Math.round(back[at] + (front[at] - back[at]) * Math.min(1, Math.max(0, share)));
  return [part(0), part(1), part(2)];
};

/** Head and shoulders before a plain wall. */
export function portrait(wall: Colour, shirt: Colour, hair: Colour): Buffer {
  const skin: Colour = [236, 200, 172];
  return png(64, 64, (x, y) => {
    // How far inside a round shape a pixel lies; the last pixel of the edge is blended.
    const inside = (cx: number, cy: number, rx: number, ry: number) => (1 - Math.hypot((x - cx) / rx, (y - cy) / ry)) * rx + 0.5;
    const dressed = mix(wall, shirt, inside(31.5, 66, 23, 22));
    const haired = mix(dressed, hair, inside(31.5, 23, 13.5, 14));
    return mix(haired, skin, inside(31.5, 27, 10.5, 12));
  });
}

/** A sign-in form with a red message above it, as a colleague would attach it to a bug. */
export function screenshot(): Buffer {
  const boxes: [left: number, top: number, right: number, bottom: number, colour: Colour][] = [
    [0, 0, 480, 28, [38, 41, 48]],
    [120, 60, 360, 270, [255, 255, 255]],
    [144, 84, 336, 112, [253, 226, 226]],
    [152, 94, 290, 102, [196, 43, 43]],
    [144, 128, 200, 134, [120, 126, 138]],
    [144, 140, 336, 164, [238, 240, 244]],
    [144, 176, 190, 182, [120, 126, 138]],
    [144, 188, 336, 212, [238, 240, 244]],
    [144, 228, 336, 254, [37, 99, 235]],
    [216, 238, 264, 244, [255, 255, 255]],
  ];
  return png(480, 300, (x, y) => {
    const box = boxes.findLast(([left, top, right, bottom]) => x >= left && x < right && y >= top && y < bottom);
    return box?.[4] ?? [225, 228, 234];
  });
}

/** Bars from left to right, as high as their share of the first. */
export function barChart(values: number[]): Buffer {
  const [width, height, step] = [480, 240, 480 / values.length];
  return png(width, height, (x, y) => {
    const value = values[Math.floor(x / step)] ?? 0;
    const inBar = x % step > step * 0.2 && x % step < step * 0.8;
    if (inBar && height - 20 - y < (value / (values[0] ?? 1)) * (height - 50) && y < height - 20) return [37, 99, 235];
    return y === height - 20 || (y < height - 20 && (height - 20 - y) % 48 === 0) ? [216, 220, 227] : [255, 255, 255];
  });
}
