/** The host asks this program how the sample's entries are written into other tools' files. */
import '../configuration/codec.ts';
