'use strict';

// Turns the buffer in which the add-on packs the result of a query into rows. Numbers are little-endian, unaligned.
//
//     offset  size
//          0     8  length of the buffer
//          8     4  number of rows, R
//         12     4  number of columns, C
//         16        C column names, C table names (text or null), R x C values: each a tag byte and its payload

const ROW_COUNT_OFFSET = 8;
const COLUMN_COUNT_OFFSET = 12;
const HEADER_SIZE = 16;

const NULL = 1; //     no payload
const BOOLEAN = 2; //  1 byte
const INTEGER = 3; //  4 bytes, signed
const DOUBLE = 4; //   8 bytes
const TEXT = 5; //     4 bytes of length, then UTF-8
const BINARY = 6; //   4 bytes of length, then the bytes
const ARRAY = 7; //    4 bytes of count, then that many items

// Decoding a text is a call into the runtime, which costs far more than a short text is worth. Short ASCII texts are
// therefore cut from a window of the buffer that is decoded at once. Up to this length the engine copies what is cut;
// a longer piece would keep its whole window in memory.
const LONGEST_CUT_TEXT = 12;
const WINDOW_SIZE = 8192;

// Likewise, a few bytes are copied sooner than the runtime is called.
const LONGEST_BYTEWISE_COPY = 64;

// Reading the names and making templates of them costs more than a few rows do, and programs repeat their queries.
const MOST_RECENT_HEADINGS = 32;
const LONGEST_RECENT_HEADING = 4096;

function malformed(fault) {
    return new Error(`The packed result is malformed: ${fault}`);
}

class ItemReader {
    constructor(buffer) {
        this.buffer = buffer;
        this.view = new DataView(buffer.buffer, buffer.byteOffset, buffer.length);
        this.size = buffer.length;
        this.position = 0;
        this.window = '';
        this.windowStart = 0;
    }

    /** Moves over `count` bytes and returns where they start. */
    advance(count) {
        const start = this.position;
        if (count < 0 || count > this.size - start) {
            throw malformed('an item reaches past the end');
        }
        this.position = start + count;
        return start;
    }

    int32() {
        return this.view.getInt32(this.advance(4), true);
    }

    item() {
        const tag = this.view.getUint8(this.advance(1));
        switch (tag) {
            case NULL:
                return null;
            case BOOLEAN:
                return this.view.getUint8(this.advance(1)) !== 0;
            case INTEGER:
                return this.int32();
            case DOUBLE:
                return this.view.getFloat64(this.advance(8), true);
            case TEXT:
                return this.text(this.advance(this.int32()), this.position);
            case BINARY:
                return this.binary(this.advance(this.int32()), this.position);
            case ARRAY:
                return this.items(this.int32());
            default:
                throw malformed(`unknown tag ${tag}`);
        }
    }

    items(count) {
        if (count < 0 || count > this.size - this.position) {
            throw malformed('more items than bytes');
        }
        const items = new Array(count);
        for (let i = 0; i < count; i++) {
            items[i] = this.item();
        }
        return items;
    }

    text(start, end) {
        if (end - start > LONGEST_CUT_TEXT || !this.isAscii(start, end)) {
            return this.buffer.utf8Slice(start, end);
        }
        if (end > this.windowStart + this.window.length) {
            this.window = this.buffer.latin1Slice(start, Math.min(start + WINDOW_SIZE, this.size));
            this.windowStart = start;
        }
        return this.window.substring(start - this.windowStart, end - this.windowStart);
    }

    /** A copy, so that one small value does not keep the whole result in memory. */
    binary(start, end) {
        const buffer = this.buffer;
        const copy = Buffer.allocUnsafe(end - start);
        if (end - start > LONGEST_BYTEWISE_COPY) {
            buffer.copy(copy, 0, start, end);
        } else {
            for (let i = start; i < end; i++) {
                copy[i - start] = buffer[i];
            }
        }
        return copy;
    }

    /** Moves over the next bytes if they equal these. */
    skip(bytes) {
        const { buffer, position } = this;
        if (bytes.length > this.size - position) {
            return false;
        }
        for (let i = 0; i < bytes.length; i++) {
            if (buffer[position + i] !== bytes[i]) {
                return false;
            }
        }
        this.position += bytes.length;
        return true;
    }

    isAscii(start, end) {
        const buffer = this.buffer;
        let bits = 0;
        for (let i = start; i < end; i++) {
            bits |= buffer[i];
        }
        return bits < 0x80;
    }
}

/**
 * An object with these own properties, to be copied for every row. Assigning to a copy is harmless even for the name
 * `__proto__`, since the property is already there. Of all ways to make it, JSON gives the one that copies fastest.
 */
function templateWith(names) {
    return JSON.parse(`{${names.map((name) => `${JSON.stringify(name)}:null`).join()}}`);
}

function arrayRowReader(columnCount) {
    return (reader) => reader.items(columnCount);
}

function flatRowReader(columns) {
    const template = templateWith(columns);
    return (reader) => {
        const row = { ...template };
        for (let i = 0; i < columns.length; i++) {
            row[columns[i]] = reader.item();
        }
        return row;
    };
}

function nestedRowReader(columns, tables) {
    const template = templateWith(columns.map((column, i) => tables[i] ?? column));
    // A group is known by the first column of its table, not by its name in the row, which a column may have too.
    const groupOf = tables.map((table) => tables.indexOf(table));
    const groupTemplates = tables.map((table, i) =>
        table !== null && groupOf[i] === i ? templateWith(columns.filter((_, j) => tables[j] === table)) : null,
    );
    return (reader) => {
        const groups = new Array(columns.length);
        const row = { ...template };
        for (let i = 0; i < columns.length; i++) {
            if (groupTemplates[i] !== null) {
                groups[i] = { ...groupTemplates[i] };
                row[tables[i]] = groups[i];
            }
            (tables[i] === null ? row : groups[groupOf[i]])[columns[i]] = reader.item();
        }
        return row;
    };
}

/** The column and table names of a result, as they are packed and as read, and the row readers made of them so far. */
class Heading {
    constructor(reader, columnCount) {
        const start = reader.position;
        this.columns = reader.items(columnCount).map(String);
        this.tables = reader.items(columnCount);
        this.bytes = new Uint8Array(reader.buffer.subarray(start, reader.position));
        this.readArray = arrayRowReader(columnCount);
        this.readFlat = null;
        this.readNested = null;
    }

    rowReader(rowsAsArray, nestTables) {
        if (rowsAsArray) {
            return this.readArray;
        }
        return nestTables
            ? (this.readNested ??= nestedRowReader(this.columns, this.tables))
            : (this.readFlat ??= flatRowReader(this.columns));
    }
}

const recentHeadings = []; // the newest first

function readHeading(reader, columnCount) {
    for (const recent of recentHeadings) {
        if (recent.columns.length === columnCount && reader.skip(recent.bytes)) {
            return recent;
        }
    }
    const heading = new Heading(reader, columnCount);
    if (heading.bytes.length <= LONGEST_RECENT_HEADING && recentHeadings.unshift(heading) > MOST_RECENT_HEADINGS) {
        recentHeadings.pop();
    }
    return heading;
}

/**
 * @param {Buffer} buffer a packed result
 * @param {{rowsAsArray?: boolean, nestTables?: boolean}} [shape]
 * @returns {Array} the rows: arrays of values with `rowsAsArray`, else objects by column name; with `nestTables` the
 *     columns of a table stand in an object of their own under the table's name
 */
function unpack(buffer, { rowsAsArray = false, nestTables = false } = {}) {
    const reader = new ItemReader(buffer);
    reader.advance(HEADER_SIZE);
    const rowCount = buffer.readInt32LE(ROW_COUNT_OFFSET);
    const heading = readHeading(reader, buffer.readInt32LE(COLUMN_COUNT_OFFSET));
    if (rowCount < 0 || rowCount > buffer.length) {
        throw malformed('more rows than bytes');
    }

    const readRow = heading.rowReader(rowsAsArray, nestTables);
    const rows = new Array(rowCount);
    for (let i = 0; i < rowCount; i++) {
        rows[i] = readRow(reader);
    }
    return rows;
}

module.exports = { unpack };
