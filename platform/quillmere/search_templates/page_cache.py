"""Files brought into memory before many processes read them."""

import mmap


def warm_file_pages(path):
    """Read a file once, so that its pages are cached; return their number."""
    size = 0
    with open(path, "rb", buffering=0) as file:
        while chunk := file.read(1 << 20):
            size += len(chunk)
    return -(-size // mmap.PAGESIZE)
