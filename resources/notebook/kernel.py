"""Starts the kernel of this Python. A file of the project named like a module that the kernel needs stays out of its way."""
import sys

# This folder, and whatever else stands before Python's own modules.
del sys.path[0]

from ipykernel.kernelapp import launch_new_instance

launch_new_instance()
