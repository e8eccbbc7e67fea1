#!/bin/sh
# collect.sh FOLDER ICON_SET FILE…: lays out the Qt resources in FOLDER and lists them in FOLDER/resources.qrc.
# The files are style sheets (the main one first), icon tables and text tables.
set -eu
here=$(dirname "$0") out=$1 icon_set=$2
shift 2
skin=$out/Resource/Skin00
rm -rf "$out"
mkdir -p "$skin/UIKit" "$skin/deviceSettingIcon" "$out/Ts"

# "awk 1" copies a file and supplies a missing final line break.
for file; do
    shift
    case ${file##*/} in
    *.qss) awk 1 "$file" >>"$skin/allStyle.qss" ;;
    texts.tsv) awk 1 "$file" >>"$out/Ts/en_US.tsv" ;;
    texts.*.tsv) awk 1 "$file" >>"$out/Ts/${file##*/texts.}" ;;
    icons.tsv) set -- "$@" "$file" ;;
    esac
done
awk -v set="$icon_set" -v out="$skin/UIKit" -f "$here/icons.awk" "$skin/allStyle.qss" "$@"

cd "$out"
{
    echo '<RCC><qresource prefix="/">'
    find Resource Ts -type f | LC_ALL=C sort | sed 's|.*|<file>&</file>|'
    echo '</qresource></RCC>'
} >resources.qrc
